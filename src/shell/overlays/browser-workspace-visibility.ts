import { desktopBridge } from "../desktop-bridge.ts";
import { byId } from "../element.ts";

/**
 * The desktop draws the browser's pages above everything of ours. So a page is hidden while one of these elements
 * stands over the browser's content box, and until it has faded out.
 */
const browserOverlayIds = [
  "import-menu",
  "import-history-overlay",
  "watch-folders-overlay",
  "cmd-overlay",
  "qv-context-menu",
  "slicer-popup",
  "settings-window",
  "series-detect-panel",
  "export-progress-panel",
  "export-options-overlay",
  "review-mode-overlay",
  "col-modal-overlay",
  "smart-modal-overlay",
  "shortcuts-overlay",
  "modal-overlay",
  "product-package-overlay",
  "batch-edit-overlay",
  "drop-overlay",
  "crash-overlay",
  "dlg-overlay",
  "agent-inbox-panel",
  "memory-manager-panel",
  "activity-timeline-panel",
  "copilot-island",
  "activity-dropdown",
  "move-popup",
  "mwp-overlay",
  "plugin-task-form",
] as const;

const LAYOUT_EVENT = "browser-workspace-layout";
const ERROR_EVENT = "browser-workspace-error";
const HIDE_TIMEOUT_MS = 2000;
const MAX_TRANSITION_MS = 1200;
const AFTER_TRANSITION_MS = 100;

let hideRequestsInFlight = 0;
let hasHideFailed = false;
let checkAgain = () => {};

/** Asks the desktop to take the browser's page away; a dialog opens only on true. */
export async function hideBrowserViewForDialog(): Promise<boolean> {
  hideRequestsInFlight++;
  try {
    await hideBrowserView();
    hasHideFailed = false;
    return true;
  } catch {
    hasHideFailed = true;
    window.dispatchEvent(new Event(ERROR_EVENT));
    return false;
  } finally {
    hideRequestsInFlight--;
    checkAgain();
  }
}

/** Has the layout checked again, after a change that the observer can't see. */
export function requestBrowserLayout(): void {
  window.dispatchEvent(new Event(LAYOUT_EVENT));
}

/**
 * Reports whether the browser's page may show, and where its content box is, whenever that may have changed.
 * Gives the way to stop.
 */
export function observeBrowserViewLayout(report: (isVisible: boolean, rect: DOMRect) => void): () => void {
  const contentBox = byId("qb-content");
  if (!contentBox) return () => {};

  const observed = new Set<Element>();
  const transitionDeadlines = new Map<Element, number>();
  let frame = 0;
  const stopping = new AbortController();
  const { signal } = stopping;
  const attributes = new MutationObserver((changes) => {
    for (const { target } of changes) if (isOverlay(target as Element)) trackTransition(target as Element);
    scheduleCheck();
  });
  const sizes = new ResizeObserver(scheduleCheck);
  const children = new MutationObserver(scheduleCheck);
  let transitions = new AbortController();

  observeAll(lineage(contentBox));
  children.observe(document.body, { childList: true });
  window.addEventListener("resize", scheduleCheck, { signal });
  window.addEventListener("scroll", scheduleCheck, { signal, capture: true, passive: true });
  window.addEventListener(LAYOUT_EVENT, scheduleCheck, { signal });
  checkAgain = scheduleCheck;
  scheduleCheck();
  return stop;

  function scheduleCheck() {
    frame ||= requestAnimationFrame(check);
  }

  function check() {
    frame = 0;
    if ([...observed].some((element) => !element.isConnected)) observeAfresh();
    const now = performance.now();
    for (const [element, deadline] of transitionDeadlines) {
      if (deadline <= now || !element.isConnected) transitionDeadlines.delete(element);
    }
    const rect = contentBox!.getBoundingClientRect();
    const isCovered = coveringOverlays(rect).length > 0;
    const isUndisturbed = transitionDeadlines.size === 0 && !hasHideFailed && hideRequestsInFlight === 0;
    const isOpen = byId("browser-view")?.classList.contains("active") && rect.width > 0 && rect.height > 0;
    report(Boolean(isUndisturbed && isOpen && !isCovered), rect);
    if (transitionDeadlines.size > 0) scheduleCheck();
  }

  function coveringOverlays(rect: DOMRect): Element[] {
    const overlays = browserOverlayIds.map((id) => byId(id)).filter((element) => element !== null);
    observeAll(overlays);
    return overlays.filter((overlay) => isOverlayCovering(overlay, rect));
  }

  function observeAll(elements: Iterable<Element>) {
    for (const element of elements) {
      if (observed.has(element)) continue;
      observed.add(element);
      attributes.observe(element, { attributeFilter: ["class", "style", "hidden", "aria-hidden"] });
      sizes.observe(element);
      if (isOverlay(element)) followTransitions(element);
    }
  }

  function followTransitions(element: Element) {
    const end = () => {
      transitionDeadlines.delete(element);
      scheduleCheck();
    };
    const begin = () => {
      trackTransition(element);
      scheduleCheck();
    };
    element.addEventListener("transitionrun", begin, { signal: transitions.signal });
    element.addEventListener("transitionend", end, { signal: transitions.signal });
    element.addEventListener("transitioncancel", end, { signal: transitions.signal });
  }

  function trackTransition(element: Element) {
    const style = getComputedStyle(element);
    const totalMs = longestMs(style.transitionDuration) + longestMs(style.transitionDelay);
    if (totalMs <= 0) return;
    transitionDeadlines.set(element, performance.now() + Math.min(MAX_TRANSITION_MS, totalMs + AFTER_TRANSITION_MS));
  }

  function observeAfresh() {
    const remaining = [...observed].filter((element) => element.isConnected);
    forgetObserved();
    transitions = new AbortController();
    observeAll(remaining);
  }

  function forgetObserved() {
    attributes.disconnect();
    sizes.disconnect();
    transitions.abort();
    observed.clear();
    transitionDeadlines.clear();
  }

  function stop() {
    stopping.abort();
    children.disconnect();
    forgetObserved();
    cancelAnimationFrame(frame);
    checkAgain = () => {};
  }
}

/** What each of these panels looks like while it stands in the document without being open. */
const CLOSED_PANELS: Readonly<Record<string, (classes: DOMTokenList) => boolean>> = {
  "agent-inbox-panel": (classes) => !classes.contains("is-open") && !classes.contains("is-peeking"),
  "memory-manager-panel": (classes) => classes.contains("hidden"),
  "activity-timeline-panel": (classes) => classes.contains("hidden"),
};

export function isOverlayCovering(element: Element, rect: DOMRect): boolean {
  if (!element.isConnected || CLOSED_PANELS[element.id]?.(element.classList)) return false;
  if (lineage(element).some(isInvisible)) return false;
  const box = element.getBoundingClientRect();
  const hasArea = box.width > 0 && box.height > 0;
  return hasArea && box.left < rect.right && box.right > rect.left && box.top < rect.bottom && box.bottom > rect.top;
}

/** Waits for the desktop, but never longer than a user would wait for a dialog. */
async function hideBrowserView(): Promise<void> {
  const bridge = desktopBridge();
  if (!bridge?.browserWorkspace) return;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error("BROWSER_HIDE_TIMEOUT")), HIDE_TIMEOUT_MS);
  });
  try {
    const answer = await Promise.race([bridge.browserWorkspace.command("layout", { visible: false }), timeout]);
    if (answer?.hidden !== true) throw new Error("BROWSER_HIDE_FAILED");
  } finally {
    clearTimeout(timer);
  }
}

function isInvisible(element: Element): boolean {
  if (element.hasAttribute("hidden") || element.getAttribute("aria-hidden") === "true") return true;
  const { display, visibility, opacity } = getComputedStyle(element);
  if (display === "none" || visibility === "hidden" || visibility === "collapse") return true;
  return Number(opacity || 1) === 0 && element.getAnimations().length === 0; // else it is only fading in
}

function isOverlay(element: Element): boolean {
  return (browserOverlayIds as readonly string[]).includes(element.id);
}

/** The element and its ancestors. */
function lineage(element: Element): Element[] {
  const above = element.parentElement;
  return above ? [element, ...lineage(above)] : [element];
}

/** The longest of a style's times, such as "0.2s, 150ms". */
function longestMs(times: string): number {
  const values = times.split(",").map((time) => Number.parseFloat(time) * (time.trim().endsWith("ms") ? 1 : 1000));
  return Math.max(0, ...values.filter(Number.isFinite));
}
