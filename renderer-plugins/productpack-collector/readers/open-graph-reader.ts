/*
 * Takes title, description, address and one picture from the meta tags of a page, and notes a
 * source for each field that isn't empty.
 */
import { absolutizeUrl } from "../text/addresses.ts";
import { getMetaContent } from "../text/markup.ts";
import { fieldSourcesOf, type ReaderResult } from "./reader-result.ts";

/** Reads what a page tells those who show a preview of it. */
export function readOpenGraph(markup: string, base = ""): ReaderResult {
  const image = absolutizeUrl(getMetaContent(markup, ["og:image", "twitter:image"]), base);
  // A page that names no address of its own gets `base`. If that is empty too, the spread below
  // leaves `sourceUrl` out altogether.
  const sourceUrl = absolutizeUrl(getMetaContent(markup, ["og:url"]) || base, base);
  const fields = {
    title: getMetaContent(markup, ["og:title", "twitter:title"]),
    description: getMetaContent(markup, ["og:description", "twitter:description", "description"]),
    ...(sourceUrl && { sourceUrl }),
  };
  return {
    source: "opengraph",
    fields,
    media: image ? [{ url: image, source: "opengraph" }] : [],
    fieldSources: fieldSourcesOf(fields, (path) => ({ source: "opengraph", path, confidence: 0.7 })),
    warnings: [],
  };
}
