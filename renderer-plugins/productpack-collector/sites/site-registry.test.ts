import { expect, test } from "vitest";
import { collectByAdapter } from "./site-adapters.ts";
import { detectSite } from "./site-registry.ts";

test.each([
  ["https://www.amazon.de/Vase/dp/B01", "", "amazon", "product", 0.9],
  ["https://images.amazon.example/a", "", "amazon", "unknown", 0.55],
  ["https://WWW.EBAY.co.uk/ITM/1", "", "ebay", "product", 0.9],
  ["https://www.notebay.com/itm/1", "", "generic", "unknown", 0.25],
  ["https://www.ebay.com/sch", `{"@type": "Product"}`, "ebay", "product", 0.9],
  ["https://detail.tmall.hk/item.htm", "", "generic", "unknown", 0.25],
  ["https://tmall.com/item.htm", "", "tmall", "product", 0.9],
  ["https://vases.myshopify.com/products/a", "", "independent-store", "product", 0.9],
  ["https://vases.example/products/a", "<link href=//cdn.SHOPIFY.com>", "independent-store", "product", 0.82],
  ["https://vases.example/products/a", "Price", "independent-store", "product", 0.72],
  ["https://vases.example/a", `<meta property="og:type" content="product.item">`, "generic", "product", 0.55],
  ["", "", "generic", "unknown", 0.25],
])("%s with %j is %s, %s, %d", (url, html, siteId, pageType, confidence) => {
  expect(detectSite(url, html)).toMatchObject({ siteId, pageType, confidence });
});

test.each([
  ["generic", "generic", 0.5],
  ["no-such-site", "generic", 0.5],
  ["amazon", "amazon", 0.82],
  ["taobao", "taobao", 0.8],
  ["tmall", "tmall", 0.8],
])("the adapter for %s answers as %s for what no reader has found", (siteId, name, confidence) => {
  const site = { siteId, siteName: "", pageType: "product", confidence: 1 } as const;
  const { fields, fieldSources } = collectByAdapter({ url: "https://a.example/", title: "Vase" }, site);
  expect(fields).toMatchObject({ title: "Vase", sourcePlatform: siteId, platform: siteId });
  expect(fieldSources.title).toMatchObject({ source: "dom", path: "document.title" });
  expect(fieldSources.platform).toEqual({ source: "adapter", path: `${name}.platform`, confidence });
});
