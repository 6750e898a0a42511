import type { PageSnapshot } from "../page-snapshot.ts";
import { mergeReadResults } from "./merge.ts";
import { readProductObject } from "./product-object-reader.ts";
import { emptyRawProduct, type ReaderResult } from "./reader-result.ts";

/** Reads the product out of what the page's own scripts have fetched. */
export function readNetworkCaptures({ url, networkCaptures = [] }: PageSnapshot): ReaderResult {
  const source = "network-capture";
  if (networkCaptures.length === 0) return emptyRawProduct(source);
  return mergeReadResults(
    // The list lies in the page, whose scripts can put anything into it.
    networkCaptures.map((capture, index) =>
      readProductObject(capture?.body || capture?.textSnippet, url, source, `networkCaptures[${index}]`, 0.9),
    ),
  );
}

/** Reads the product out of what the page's own scripts keep. */
export function readPageBridge({ url, pageBridge }: PageSnapshot): ReaderResult {
  const source = "page-bridge";
  const states = pageBridge?.states ?? [];
  if (states.length === 0) return emptyRawProduct(source);
  return mergeReadResults(
    states.map(({ name, value }) => readProductObject(value, url, source, name || "window", 0.88)),
  );
}
