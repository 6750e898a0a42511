import { scriptOf } from "./tab-page.ts";

/** A product that the user wants to have, by a click on its picture. */
export interface QuickCaptureRequest {
  url: string;
  title: string;
  requestedAt: string;
}

export interface QuickCaptureLabels {
  capture: string;
  queued: string;
  ariaLabel: string;
}

/** Where the shops show a single product. */
const ITEM_PAGE_HOSTS = ["item.taobao.com", "detail.tmall.com", "detail.tmall.hk"];

/** Puts a button on each picture of a product. It may run again at any time, with other texts, too. */
export function buildQuickCaptureScript({
  capture = "",
  queued = "",
  ariaLabel = capture,
}: Partial<QuickCaptureLabels>): string {
  return scriptOf(offerQuickCapture, { capture, queued, ariaLabel }, ITEM_PAGE_HOSTS);
}

/** Takes the requests that have been made since, at most twenty at a time. */
export const QUICK_CAPTURE_DRAIN_SCRIPT = scriptOf(() => {
  const queue = (window as unknown as Record<string, unknown>).__PLIVORA_PRODUCTPACK_QUICK_CAPTURE_QUEUE__;
  return Array.isArray(queue) ? queue.splice(0, 20) : [];
});

/** Runs in a shop's page, where only its text arrives. */
function offerQuickCapture(labels: QuickCaptureLabels, itemPageHosts: readonly string[]): true {
  const BUTTON_CLASS = "plivora-productpack-quick-capture";
  const SMALLEST_PICTURE = 110;
  const QUEUED_MS = 1800;
  const GREEN = "#15803d";
  const ORANGE = "#c2410c";
  const page = window as unknown as {
    __PLIVORA_PRODUCTPACK_QUICK_CAPTURE_CONFIG__: QuickCaptureLabels;
    __PLIVORA_PRODUCTPACK_QUICK_CAPTURE_QUEUE__: QuickCaptureRequest[];
    __PLIVORA_PRODUCTPACK_QUICK_CAPTURE_OBSERVER__?: MutationObserver;
  };

  page.__PLIVORA_PRODUCTPACK_QUICK_CAPTURE_CONFIG__ = labels;
  if (!Array.isArray(page.__PLIVORA_PRODUCTPACK_QUICK_CAPTURE_QUEUE__)) {
    page.__PLIVORA_PRODUCTPACK_QUICK_CAPTURE_QUEUE__ = [];
  }
  scan();
  if (!page.__PLIVORA_PRODUCTPACK_QUICK_CAPTURE_OBSERVER__) watchPage();
  return true;

  function watchPage(): void {
    let isScanPlanned = false;
    const observer = new MutationObserver(() => {
      if (isScanPlanned) return;
      isScanPlanned = true;
      requestAnimationFrame(() => {
        isScanPlanned = false;
        scan();
      });
    });
    observer.observe(document.documentElement, { childList: true, subtree: true });
    page.__PLIVORA_PRODUCTPACK_QUICK_CAPTURE_OBSERVER__ = observer;
  }

  function scan(): void {
    for (const picture of document.querySelectorAll("img")) {
      try {
        offerFor(picture);
      } catch {} // the shop's own elements may behave in any way; the other pictures still get theirs
    }
    for (const button of document.querySelectorAll<HTMLButtonElement>(`button.${BUTTON_CLASS}`)) label(button);
  }

  function offerFor(picture: HTMLImageElement): void {
    if (picture.dataset.plivoraProductpackReady === "1") return;
    const productUrl = findProductUrl(picture);
    const parent = picture.parentElement;
    if (!productUrl || !parent || isSmall(picture)) return; // a small one may grow, and is looked at again
    picture.dataset.plivoraProductpackReady = "1";
    if ([...parent.children].some((child) => child.classList.contains(BUTTON_CLASS))) return;
    if (getComputedStyle(parent).position === "static") parent.style.position = "relative";
    const button = createButton(picture, productUrl);
    parent.append(button);
    parent.addEventListener("mouseenter", () => show(button, true));
    parent.addEventListener("mouseleave", () => show(button, false));
  }

  function show(button: HTMLButtonElement, isPointedAt: boolean): void {
    button.style.opacity = isPointedAt ? "1" : "0";
  }

  function isSmall(picture: HTMLImageElement): boolean {
    const { width, height } = picture.getBoundingClientRect();
    return (
      Math.max(width, picture.naturalWidth) < SMALLEST_PICTURE ||
      Math.max(height, picture.naturalHeight) < SMALLEST_PICTURE
    );
  }

  function findProductUrl(picture: HTMLImageElement): string {
    const link = picture.closest<HTMLAnchorElement>("a[href]");
    return itemPage(link?.getAttribute("href")) || itemPage(location.href);
  }

  /** The whole address when it leads to a single product, else nothing. */
  function itemPage(address: string | null | undefined): string {
    if (!address) return "";
    try {
      const url = new URL(address, location.href);
      const place = url.hostname + url.pathname;
      return itemPageHosts.some((host) => place.includes(`${host}/`)) ? url.href : "";
    } catch {
      return "";
    }
  }

  function createButton(picture: HTMLImageElement, url: string): HTMLButtonElement {
    const button = document.createElement("button");
    button.type = "button";
    button.className = BUTTON_CLASS;
    Object.assign(button.style, {
      position: "absolute",
      left: "50%",
      bottom: "12px",
      transform: "translateX(-50%)",
      zIndex: "2147483646",
      padding: "8px 14px",
      border: "0",
      borderRadius: "999px",
      background: GREEN,
      color: "#fff",
      font: "600 13px/1.2 system-ui, sans-serif",
      whiteSpace: "nowrap",
      cursor: "pointer",
      boxShadow: "0 2px 8px rgb(0 0 0 / 30%)",
      opacity: "0",
      transition: "opacity 0.15s",
    });
    button.addEventListener("click", (event) => request(event, button, picture, url), { capture: true });
    return button;
  }

  function request(event: Event, button: HTMLButtonElement, picture: HTMLImageElement, url: string): void {
    event.preventDefault(); // the picture usually stands in a link
    event.stopPropagation();
    if (button.dataset.queued) return; // a double click asks for one product, not two
    page.__PLIVORA_PRODUCTPACK_QUICK_CAPTURE_QUEUE__.push({
      url,
      title: picture.alt || picture.title || document.title || "",
      requestedAt: new Date().toISOString(),
    });
    button.dataset.queued = "1";
    label(button);
    setTimeout(() => {
      delete button.dataset.queued;
      label(button);
    }, QUEUED_MS);
  }

  /** Changes only what differs: each change of the page is followed by another scan. */
  function label(button: HTMLButtonElement): void {
    const { capture, queued, ariaLabel } = page.__PLIVORA_PRODUCTPACK_QUICK_CAPTURE_CONFIG__;
    const isQueued = button.dataset.queued === "1";
    const text = (isQueued && queued) || capture;
    if (button.textContent !== text) button.textContent = text;
    button.style.background = isQueued ? ORANGE : GREEN;
    button.title = ariaLabel || capture;
    button.setAttribute("aria-label", ariaLabel || capture);
  }
}
