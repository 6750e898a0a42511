import { pause } from "../../shared/pause.ts";
import type { CollectorApi } from "../collector-api.ts";
import type { EbayDescriptionHtml, PageSnapshot, ShopifyProductJson } from "../page-snapshot.ts";
import { buildShopifyProductJsonUrl } from "../readers/store-product-reader.ts";
import { buildEbayDescriptionUrl } from "../sites/ebay/item-address.ts";
import { detectSnapshotSite } from "../sites/snapshot-site.ts";
import { parseAddress } from "../text/addresses.ts";

type Network = Pick<CollectorApi, "network">;

const HTML_HEADERS = { Accept: "text/html,application/xhtml+xml" };
const JSON_HEADERS = { Accept: "application/json,*/*" };
const JSON_ATTEMPTS = 3;
const RETRY_DELAY_MS = 500;
/** Answers of a shop that has been asked too much. */
const BUSY = [429, 403];

/** Reads a product by its address: from the shop's own record of it, else from its page. */
export async function fetchUrlSnapshot(api: Network, address: string): Promise<PageSnapshot> {
  const url = withoutLogin(address);
  const jsonUrl = buildShopifyProductJsonUrl(url);
  const shopifyProductJson = jsonUrl ? await fetchShopifyProductJson(api, jsonUrl) : null;
  const snapshot = { url, images: [], links: [], pageBridge: { states: [] }, platformPayloads: { shopifyProductJson } };
  const data = shopifyProductJson?.data as { title?: unknown } | null | undefined;
  if (data) return { ...snapshot, title: `${data.title ?? ""}`, html: "" };

  const response = await api.network.fetch(url, { headers: HTML_HEADERS });
  if (!isSuccess(response)) throw new Error(`HTTP ${response.status}`);
  return enrichPlatformSnapshot(api, { ...snapshot, title: "", html: await response.text() });
}

/** The address is stored with the product, where no password belongs. */
function withoutLogin(address: string): string {
  const url = parseAddress(address);
  if (!url?.username && !url?.password) return address;
  return Object.assign(url, { username: "", password: "" }).href;
}

async function fetchShopifyProductJson({ network }: Network, url: string): Promise<ShopifyProductJson> {
  let error = "";
  for (let attempt = 1; attempt <= JSON_ATTEMPTS; attempt++) {
    let isWorthWaiting = true;
    try {
      const response = await network.fetch(url, { headers: JSON_HEADERS });
      if (isSuccess(response)) return { url, data: await response.json() };
      error = `HTTP ${response.status}`;
      isWorthWaiting = BUSY.includes(response.status);
    } catch (failure) {
      error = (failure as Error).message;
    }
    if (isWorthWaiting) await pause(RETRY_DELAY_MS * attempt);
  }
  return { url, error: error || "Shopify product JSON failed" };
}

/** Adds what a marketplace keeps on other pages than the product's own. */
export async function enrichPlatformSnapshot(api: Network, snapshot: PageSnapshot): Promise<PageSnapshot> {
  const platformPayloads = { ...snapshot.platformPayloads };
  if (detectSnapshotSite(snapshot).siteId === "ebay" && !platformPayloads.ebayDescriptionHtml) {
    const url = buildEbayDescriptionUrl(snapshot.url ?? "");
    if (url) platformPayloads.ebayDescriptionHtml = await fetchEbayDescription(api, url);
  }
  return { ...snapshot, platformPayloads };
}

async function fetchEbayDescription({ network }: Network, url: string): Promise<EbayDescriptionHtml> {
  try {
    const response = await network.fetch(url, { headers: HTML_HEADERS });
    if (!isSuccess(response)) return { url, html: "", error: `HTTP ${response.status}` };
    return { url, html: await response.text(), error: "" };
  } catch (error) {
    return { url, html: "", error: (error as Error).message };
  }
}

function isSuccess({ status }: { status: number }): boolean {
  return status >= 200 && status < 300;
}
