import type { PageSnapshot } from "../page-snapshot.ts";
import type { ReaderResult } from "../readers/reader-result.ts";
import type { SiteDetection } from "../readers/site-detection.ts";
import { ADVANCED_LOGIN_PLUGIN_ID } from "../security-boundary.ts";
import { collectEbay } from "./ebay/adapter.ts";
import { collectIndependentStore } from "./independent-store.ts";
import { createAdapter, type SiteAdapter, withAttribute, withTag } from "./site-adapter.ts";

interface AdapterDefinition {
  id: string;
  name: string;
  /** What the listing says of the adapter; all of them read a page in every way that they can. */
  capabilities: string[];
  /** Whether the site shows more to somebody who is logged in. */
  advancedLoginUseful: boolean;
  defaultPermissions: string[];
  /** The plug-in that collects with a login, where that is useful. */
  advancedPluginId: string;
}

interface Adapter extends Pick<AdapterDefinition, "id" | "name" | "capabilities" | "advancedLoginUseful"> {
  collect: SiteAdapter;
}

const collectGeneric = createAdapter("generic", 0.5);
const markSupplier = (product: ReaderResult) => withTag(product, "source-supplier");

const ADAPTER_DEFINITIONS: readonly Adapter[] = [
  {
    id: "generic",
    name: "Generic ecommerce page",
    capabilities: ["dom", "jsonld", "opengraph", "page-bridge", "network-capture"],
    advancedLoginUseful: false,
    collect: collectGeneric,
  },
  {
    id: "independent-store",
    name: "Independent store / Shopify",
    capabilities: ["shopify-product-json", "dom", "jsonld", "page-bridge"],
    advancedLoginUseful: false,
    collect: collectIndependentStore,
  },
  {
    id: "amazon",
    name: "Amazon product page",
    capabilities: ["dom", "jsonld", "page-bridge"],
    advancedLoginUseful: false,
    collect: createAdapter("amazon", 0.82, (product) => withAttribute(product, "marketplace", "Amazon")),
  },
  {
    id: "ebay",
    name: "eBay product page",
    capabilities: ["dom", "jsonld", "ebay-description", "item-specifics", "variants"],
    advancedLoginUseful: false,
    collect: collectEbay,
  },
  {
    id: "etsy",
    name: "Etsy listing page",
    capabilities: ["dom", "jsonld", "page-bridge"],
    advancedLoginUseful: false,
    collect: createAdapter("etsy", 0.82),
  },
  scriptedSite("aliexpress", "AliExpress product page", createAdapter("aliexpress", 0.82)),
  scriptedSite("1688", "1688 offer page", createAdapter("1688", 0.82, markSupplier)),
  scriptedSite("taobao", "Taobao item page", createAdapter("taobao", 0.8, markSupplier)),
  scriptedSite("tmall", "Tmall item page", createAdapter("tmall", 0.8, markSupplier)),
  scriptedSite("temu", "Temu product page", createAdapter("temu", 0.78)),
  scriptedSite("shopee", "Shopee product page", createAdapter("shopee", 0.78)),
  scriptedSite("tiktok-shop", "TikTok Shop product page", createAdapter("tiktok-shop", 0.76)),
];

/** A site whose pages are drawn by scripts, from data that they fetch. */
function scriptedSite(id: string, name: string, collect: SiteAdapter): Adapter {
  return { id, name, capabilities: ["dom", "page-bridge", "network-capture"], advancedLoginUseful: true, collect };
}

/** Reads a product's page with the adapter of its site, or with the generic one. */
export function collectByAdapter(snapshot: PageSnapshot, site: SiteDetection): ReaderResult {
  const { collect } = ADAPTER_DEFINITIONS.find(({ id }) => id === site.siteId) ?? { collect: collectGeneric };
  return collect(snapshot, site);
}

export function adapterIds(): string[] {
  return ADAPTER_DEFINITIONS.map(({ id }) => id);
}

function adapterDefinitions(): AdapterDefinition[] {
  return ADAPTER_DEFINITIONS.map(({ id, name, capabilities, advancedLoginUseful }) => ({
    id,
    name,
    capabilities: [...capabilities],
    advancedLoginUseful,
    defaultPermissions: ["network:fetch"],
    advancedPluginId: advancedLoginUseful ? ADVANCED_LOGIN_PLUGIN_ID : "",
  }));
}

/** The adapters as the assistant is told of them. */
export function adapterMarketplace() {
  return adapterDefinitions().map((definition) => ({
    ...definition,
    installMode: definition.advancedLoginUseful ? "default-plus-optional-advanced-login" : "default",
    outputContract: "ProductPack v1",
  }));
}
