import type { PageImage, PageLink, PageSnapshot, PageState, ShopifyProductJson } from "../page-snapshot.ts";

// Each of these functions runs in a shop's page, where its text is taken: it can use nothing that stands outside of it.

/** Where shops keep the data that their pages are drawn from. */
export const PAGE_STATE_NAMES = [
  "__INITIAL_STATE__",
  "__PRELOADED_STATE__",
  "__APOLLO_STATE__",
  "__NEXT_DATA__",
  "__NUXT__",
  "detailData",
  "globalData",
  "__PRODUCT_DETAIL__",
  "ShopifyAnalytics.meta.product",
  "meta.product",
] as const;

/** Everything of the page that tells about its product, as JSON: a deep value passes between pages only as text. */
export function readPage(stateNames: readonly string[]): string {
  const MAX_HTML_LENGTH = 2_500_000;
  const MAX_IMAGES = 160;
  const MAX_LINKS = 240;
  const MAX_CAPTURES = 80;
  const MAX_STATE_LENGTH = 180_000;
  const MAX_CAPTURE_LENGTH = 500_000;
  const SECRET_KEY = /cookie|token|secret|password|authorization/i;
  const globals = window as unknown as Record<string, unknown>;
  const capture = globals.__PLIVORA_PRODUCTPACK_NETWORK_CAPTURE__ as { entries?: unknown } | undefined;

  const snapshot: PageSnapshot = {
    url: location.href,
    title: `${document.title}`,
    html: document.documentElement?.outerHTML.slice(0, MAX_HTML_LENGTH) ?? "",
    images: [...document.querySelectorAll("img")]
      .slice(0, MAX_IMAGES)
      .map(describeImage)
      .filter(({ url }) => url && !/^(data|blob):/i.test(url)),
    links: [...document.querySelectorAll("a[href], video[src], source[src]")]
      .slice(0, MAX_LINKS)
      .map(describeLink)
      .filter(({ url }) => url),
    pageBridge: { states: stateNames.map(describeState).filter(({ value }) => value !== null) },
    networkCaptures: Array.isArray(capture?.entries) ? capture.entries.slice(-MAX_CAPTURES).filter(isUsable) : [],
  };
  return JSON.stringify(snapshot);

  function describeImage(image: HTMLImageElement, index: number): PageImage {
    return {
      url: image.currentSrc || image.src || image.dataset.src || "",
      alt: tidy(image.alt || image.title),
      width: image.naturalWidth || image.width || undefined,
      height: image.naturalHeight || image.height || undefined,
      source: "visible-page",
      index,
    };
  }

  function describeLink(element: Element): PageLink {
    const { href, src, title } = element as HTMLAnchorElement & HTMLVideoElement;
    const url = href || src;
    return {
      url: typeof url === "string" ? url : "", // links in drawings have objects there
      text: tidy(element.textContent || title),
      tag: element.tagName.toLowerCase(),
    };
  }

  function describeState(name: string): PageState {
    try {
      const value = name.split(".").reduce<unknown>((owner, member) => (owner as typeof globals)[member], globals);
      return { name, value: copyWithoutSecrets(value) };
    } catch {
      return { name, value: null }; // it isn't there, or can't be copied
    }
  }

  /** Null for what is too long. */
  function copyWithoutSecrets(value: unknown): unknown {
    const seen = new Set<unknown>();
    let count = 0;
    const json = JSON.stringify(value, (key, member) => {
      if (SECRET_KEY.test(key) || typeof member === "function" || seen.has(member)) return undefined;
      if (member instanceof Node || member === window) return undefined;
      if (typeof member === "object" && member !== null) seen.add(member);
      count += 1; // each takes a character at least, so there's no need to go on
      if (count > MAX_STATE_LENGTH) throw new Error("too long");
      return member;
    });
    return json && json.length <= MAX_STATE_LENGTH ? JSON.parse(json) : null;
  }

  /** The page can put anything there, and one answer that is too deep or too long mustn't keep the rest back. */
  function isUsable(entry: unknown): boolean {
    try {
      // The function makes browsers give up sooner here than with the whole page: without it they write data of any depth.
      const json = JSON.stringify(entry, (_key, member) => member);
      return Boolean(json) && json.length <= MAX_CAPTURE_LENGTH;
    } catch {
      return false;
    }
  }

  function tidy(text: string): string {
    return `${text || ""}`.replace(/\s+/g, " ").trim();
  }
}

/** Asks the shop for its own record of the product that the page shows. */
export async function requestProductJson(url: string): Promise<ShopifyProductJson> {
  try {
    const response = await fetch(url, { credentials: "same-origin", headers: { Accept: "application/json" } });
    return response.ok ? { url, data: await response.json() } : { url, error: `HTTP ${response.status}` };
  } catch (error) {
    return { url, error: `${(error as Error).message}` };
  }
}
