import type { SiteDetection } from "../readers/site-detection.ts";
import { parseAddress } from "../text/addresses.ts";

interface Site {
  id: string;
  name: string;
  host: RegExp;
  /** What the path of a product's page contains. */
  productPath: RegExp;
}

/** The first site whose host fits decides. Not all of them bind the host's name on both sides. */
const SITES: readonly Site[] = [
  { id: "amazon", name: "Amazon", host: /amazon\./, productPath: /\/dp\/|\/gp\/product\//i },
  { id: "ebay", name: "eBay", host: /(?:^|\.)ebay\./, productPath: /\/itm\//i },
  { id: "etsy", name: "Etsy", host: /(?:^|\.)etsy\.com$/, productPath: /\/listing\//i },
  { id: "aliexpress", name: "AliExpress", host: /(?:^|\.)aliexpress\./, productPath: /item|product/i },
  { id: "1688", name: "1688", host: /(?:^|\.)1688\.com$/, productPath: /offer|detail/i },
  { id: "taobao", name: "Taobao", host: /(?:^|\.)taobao\.com$/, productPath: /item/i },
  { id: "tmall", name: "Tmall", host: /(?:^|\.)tmall\.com$/, productPath: /item/i },
  { id: "temu", name: "Temu", host: /(?:^|\.)temu\.com$/, productPath: /goods|product/i },
  { id: "shopee", name: "Shopee", host: /(?:^|\.)shopee\./, productPath: /-i\.|product|item/i },
  { id: "tiktok-shop", name: "TikTok Shop", host: /(?:tiktokshop|shop\.tiktok)\.com$/, productPath: /product|item/i },
  {
    id: "independent-store",
    name: "Independent Store",
    host: /(?:myshopify|shopify)\.com$/,
    productPath: /products?\//i,
  },
];

export function supportedSites(): { id: string; name: string }[] {
  return SITES.map(({ id, name }) => ({ id, name }));
}

/** Tells from a page's address, and from what stands in it, whose it is and whether it shows a product. */
export function detectSite(address = "", html = ""): SiteDetection {
  const { hostname = "", pathname = "" } = parseAddress(address) ?? {};
  const site = SITES.find(({ host }) => host.test(hostname));
  if (site) {
    const isProduct = site.productPath.test(pathname) || DECLARES_PRODUCT.test(html);
    const [pageType, confidence] = isProduct ? (["product", 0.9] as const) : (["unknown", 0.55] as const);
    return { siteId: site.id, siteName: site.name, pageType, confidence };
  }
  const isStorePath = /\/products?\//i.test(pathname);
  if (isStorePath && SHOPIFY_LIKE.test(html)) return independentStore(0.82);
  const isProductLike = PRODUCT_LIKE.test(html);
  if (isStorePath && isProductLike) return independentStore(0.72);
  const [pageType, confidence] = isProductLike ? (["product", 0.55] as const) : (["unknown", 0.25] as const);
  return { siteId: "generic", siteName: "Generic Product Page", pageType, confidence };
}

const DECLARES_PRODUCT = /schema\.org\/Product|["@]type["']?\s*:\s*["']Product/i;
const SHOPIFY_LIKE = /shopify|\/cart\/add/i;
const PRODUCT_LIKE = /schema\.org\/Product|og:type["']?\s+content=["']product|price|add to cart|buy now|add-to-cart/i;

function independentStore(confidence: number): SiteDetection {
  return { siteId: "independent-store", siteName: "Independent Store", pageType: "product", confidence };
}
