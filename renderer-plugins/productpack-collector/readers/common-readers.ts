/*
 * Runs the general readers over one snapshot and merges what they find into a single result. The
 * snapshot's own title and pictures then fill in, the site's id is set as the platform, and the
 * pictures get their final addresses before their roles.
 */
import type { PageSnapshot } from "../page-snapshot.ts";
import { readAttachments } from "./attachments.ts";
import { readNetworkCaptures, readPageBridge } from "./capture-readers.ts";
import { readDom } from "./dom-reader.ts";
import { readJsonLd } from "./json-ld-reader.ts";
import { normalizeMediaUrls } from "./media-addresses.ts";
import { applyMediaRoles } from "./media-roles.ts";
import { mergeReadResults } from "./merge.ts";
import { readOpenGraph } from "./open-graph-reader.ts";
import { readState } from "./page-state-reader.ts";
import type { ReaderResult } from "./reader-result.ts";
import type { SiteDetection } from "./site-detection.ts";
import { readShopifyProductJsonFromSnapshot } from "./store-product-reader.ts";

/** Reads a page of any shop, in all the ways that shops have in common. */
export function collectWithCommonReaders(snapshot: PageSnapshot, { siteId }: SiteDetection): ReaderResult {
  const { html = "", url = "", title, images = [] } = snapshot;
  const { fields, fieldSources, ...found } = mergeReadResults([
    readNetworkCaptures(snapshot),
    readPageBridge(snapshot),
    readShopifyProductJsonFromSnapshot(snapshot),
    readJsonLd(html, url),
    readState(html, url),
    readOpenGraph(html, url),
    readDom(html, url),
  ]);
  // A last resort, for when no reader has found a title: its confidence of 0.4 lies below the 0.65
  // that a title from the markup gets.
  if (title && !fields.title) {
    fields.title = title;
    fieldSources.title = { source: "dom", path: "document.title", confidence: 0.4 };
  }
  // The order matters: an address that a reader found is kept, but the platform always comes from
  // the detection, whatever the readers said.
  return {
    ...found,
    fields: { ...fields, sourceUrl: fields.sourceUrl || url, sourcePlatform: siteId, platform: siteId },
    fieldSources,
    media: applyMediaRoles(normalizeMediaUrls([...found.media, ...images], url)),
    attachments: readAttachments(html, url),
  };
}
