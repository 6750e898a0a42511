import type { PageSnapshot, ShopifyProductJson } from "../page-snapshot.ts";
import { buildShopifyProductJsonUrl } from "../readers/store-product-reader.ts";
import { NETWORK_CAPTURE_SCRIPT } from "./network-capture-script.ts";
import { PAGE_STATE_NAMES, readPage, requestProductJson } from "./page-scripts.ts";
import { isTabPage, runInTabPage, scriptOf, TAB_PAGE_SELECTOR, type TabPage } from "./tab-page.ts";

/** Reads the page that the embedded browser shows. */
export async function getActiveBrowserSnapshot(
  missingPageMessage = "PRODUCTPACK_BROWSER_UNAVAILABLE",
): Promise<PageSnapshot> {
  const tabPage = findActiveTabPage();
  if (!isTabPage(tabPage)) throw new Error(missingPageMessage);
  await runInTabPage(tabPage, NETWORK_CAPTURE_SCRIPT).catch(() => {}); // what the page shows is enough for most products
  const snapshot: PageSnapshot = JSON.parse(String(await runInTabPage(tabPage, scriptOf(readPage, PAGE_STATE_NAMES))));
  return { ...snapshot, platformPayloads: { shopifyProductJson: await readProductJson(tabPage, snapshot.url) } };
}

function findActiveTabPage(): Element | null {
  const tabId = document.querySelector<HTMLElement>(".qb-tab.active")?.dataset.id;
  if (tabId) return document.getElementById(`wv_${tabId}`);
  const tabPages = [...document.querySelectorAll<HTMLElement>(TAB_PAGE_SELECTOR)];
  return tabPages.find(({ style }) => style.display !== "none" && style.visibility !== "hidden") ?? null;
}

/** The shop answers its own page, with the login that the user has there. */
async function readProductJson(tabPage: TabPage, pageUrl = ""): Promise<ShopifyProductJson | null> {
  const url = buildShopifyProductJsonUrl(pageUrl);
  if (!url) return null;
  try {
    return (await runInTabPage(tabPage, scriptOf(requestProductJson, url))) as ShopifyProductJson;
  } catch (error) {
    return { url, error: (error as Error).message }; // the page has been left meanwhile
  }
}
