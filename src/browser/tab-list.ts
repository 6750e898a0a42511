import type { BrowserOperations, BrowserTabState } from "../../common/desktop-records.ts";
import { desktopBridge } from "../shell/desktop-bridge.ts";
import { translate } from "../shell/i18n.ts";

/** A tab as the page knows it; the desktop has its web page. */
export interface BrowserTab extends Omit<BrowserTabState, "type" | "errorCode"> {
  /** Shows its own start page in the place of a web page; its address is empty then. */
  isHome: boolean;
  /** What the page itself shows in the tab's place: the start page, or that nothing could be loaded. */
  home: HTMLElement;
}

/** In the order in which they were opened. */
export const tabs: BrowserTab[] = [];

let activeId: string | null = null;
/** The desktop counts up whenever the tabs have to be placed anew. What is older means nothing. */
let windowEpoch = 0;
let layoutSequence = 0;

export function activeBrowserTab(): BrowserTab | null {
  return findBrowserTab(activeId);
}

export function findBrowserTab(id: string | null): BrowserTab | null {
  return tabs.find((tab) => tab.id === id) ?? null;
}

export function tabTitle({ title }: BrowserTab): string {
  return title || translate("browserTabs.newTabTitle");
}

export function setActiveTab(id: string): void {
  activeId = id;
}

/** False for news from before the last placement. */
export function isCurrentEpoch(epoch: number): boolean {
  if (!Number.isSafeInteger(epoch) || epoch < windowEpoch) return false;
  windowEpoch = epoch;
  return true;
}

/** Asks the desktop for something; fails where there is none. */
export async function sendBrowserCommand<Operation extends keyof BrowserOperations>(
  operation: Operation,
  payload?: BrowserOperations[Operation]["payload"],
) {
  const workspace = desktopBridge()?.browserWorkspace;
  if (!workspace) throw new Error("BROWSER_UNAVAILABLE");
  const answer = await workspace.command(operation, payload);
  windowEpoch = Math.max(windowEpoch, answer.windowEpoch);
  return answer;
}

/** Tells the desktop where the active tab's page may appear, if it may. */
export function reportLayout(mayShow: boolean, { x, y, width, height }: DOMRect): void {
  const tab = activeBrowserTab();
  const placement = mayShow &&
    tab &&
    showsWebPage(tab) && {
      visible: true as const,
      windowEpoch,
      tabId: tab.id,
      tabGeneration: tab.generation,
      layoutSequence: ++layoutSequence,
      rect: { x: Math.round(x), y: Math.round(y), width: Math.floor(width), height: Math.floor(height) },
    };
  sendBrowserCommand("layout", placement || { visible: false }).catch(() => {}); // the next change reports again
}

/** The desktop shows it in exactly these cases; in all others the page has something of its own there. */
export function showsWebPage({ url, isHome, status }: BrowserTab): boolean {
  return Boolean(url) && !isHome && status !== "failed" && status !== "crashed";
}
