import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { readStored, writeStored } from "../../shell/page-storage.ts";

const COLLAPSED_KEY = "qb_rp_collapsed";
/** The viewer measures its place once the panel has come to rest. */
const AFTER_FULLSCREEN_MS = 50;
const AFTER_COLLAPSE_MS = 300;

/** Lets the right panel fill the page, or shrink to a strip; the latter outlives a reload. */
export function bindPanelSize(): void {
  byId("fullscreen-detail-btn")?.addEventListener("click", toggleFullscreen);
  byId("rp-collapse-btn")?.addEventListener("click", () => {
    const isCollapsed = !byId("app-body")?.classList.contains("rp-collapsed");
    if (isCollapsed) leaveFullscreen(); // a strip as large as the window would show nothing
    showCollapsed(isCollapsed);
    writeStored(COLLAPSED_KEY, isCollapsed ? "1" : "0");
    announceResize(AFTER_COLLAPSE_MS);
  });
  if (readStored(COLLAPSED_KEY) === "1") showCollapsed(true);
}

/** The panel is as wide as before when it opens again. */
export function leaveFullscreen(): void {
  byId("right-panel")?.classList.remove("rp-fullscreen");
  byId("fullscreen-detail-btn")?.replaceChildren("⤢");
}

function toggleFullscreen(): void {
  const isFullscreen = byId("right-panel")?.classList.toggle("rp-fullscreen");
  byId("fullscreen-detail-btn")?.replaceChildren(isFullscreen ? "⤡" : "⤢");
  announceResize(AFTER_FULLSCREEN_MS);
}

function showCollapsed(isCollapsed: boolean): void {
  byId("app-body")?.classList.toggle("rp-collapsed", isCollapsed);
  const button = byId("rp-collapse-btn");
  if (!button) return;
  const key = isCollapsed ? "html.expandPanelTitle" : "html.collapsePanelTitle";
  button.dataset.i18nTitle = key; // a change of the language keeps the right one
  button.title = translate(key);
}

function announceResize(afterMs: number): void {
  setTimeout(() => window.dispatchEvent(new Event("resize")), afterMs);
}
