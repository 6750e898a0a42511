import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { isShown } from "../../shell/overlays/visibility.ts";
import { readStored, writeStored } from "../../shell/page-storage.ts";

const COLLAPSED_KEY = "qb_rp_collapsed";
/** The viewer measures its place once the panel has come to rest. */
const AFTER_FULLSCREEN_MS = 50;
const AFTER_COLLAPSE_MS = 300;
const COVERED_IN_FULLSCREEN = ["sidebar", "dh-left", "main-content", "dh-right"];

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
  // Hidden, as by the browser or several selected assets, it covers nothing.
  const panel = byId("right-panel");
  if (panel) new ResizeObserver(keepKeyboardOut).observe(panel);
}

/** The panel is as wide as before when it opens again. */
export function leaveFullscreen(): void {
  showFullscreen(false);
}

function toggleFullscreen(): void {
  showFullscreen(!byId("right-panel")?.classList.contains("rp-fullscreen"));
  announceResize(AFTER_FULLSCREEN_MS);
}

function showFullscreen(isFullscreen: boolean): void {
  byId("right-panel")?.classList.toggle("rp-fullscreen", isFullscreen);
  byId("fullscreen-detail-btn")?.replaceChildren(isFullscreen ? "⤡" : "⤢");
  keepKeyboardOut();
}

/** Nobody tabs into what lies below the panel. */
function keepKeyboardOut(): void {
  const panel = byId("right-panel");
  const isCovering = Boolean(panel?.classList.contains("rp-fullscreen") && isShown(panel));
  for (const id of COVERED_IN_FULLSCREEN) {
    const covered = byId(id);
    if (covered) covered.inert = isCovering;
  }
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
