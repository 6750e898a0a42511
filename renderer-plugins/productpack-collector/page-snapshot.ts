/**
 * What was read of one product page: by a script in an open tab, or by fetching its address. Whoever reads a snapshot
 * takes a missing list or record as an empty one.
 */
export interface PageSnapshot {
  url?: string;
  title?: string;
  html?: string;
  images?: PageImage[];
  links?: PageLink[];
  pageBridge?: { states?: PageState[] };
  networkCaptures?: NetworkCapture[];
  platformPayloads?: PlatformPayloads;
}

/** A picture that the page shows. */
export interface PageImage {
  url: string;
  alt?: string;
  width?: number;
  height?: number;
  source: "visible-page";
  index: number;
}

export interface PageLink {
  url: string;
  text: string;
  tag: string;
}

/** A copy of a value that the page's own scripts keep under this global name. */
export interface PageState {
  name?: string;
  value: unknown;
}

/** An answer that the page's own scripts have received. */
export interface NetworkCapture {
  source?: "fetch" | "xhr";
  url?: string;
  method?: string;
  status?: number;
  contentType?: string;
  capturedAt?: string;
  /** The answer as data; null when it is none. */
  body?: unknown;
  /** The beginning of an answer that is no data, or that was too long to be read as such. */
  textSnippet?: string;
}

interface PlatformPayloads {
  shopifyProductJson?: ShopifyProductJson | null;
  ebayDescriptionHtml?: EbayDescriptionHtml;
}

/** A shop's own record of a product, or why there is none. */
export type ShopifyProductJson = { url: string; data?: unknown; error?: string };

/** The separate page that holds an item's description. `error` is empty when it was read. */
export interface EbayDescriptionHtml {
  url: string;
  html: string;
  error: string;
}
