/*
 * Takes a page snapshot through all steps that need no call to the program: detect the site, read
 * the page with that site's adapter, build the raw product, normalize it and list the gaps. Both
 * the dry run and the real collection start from this result, so they judge a page alike.
 */
import type { PageSnapshot } from "../page-snapshot.ts";
import { COLLECTOR_ID, COLLECTOR_VERSION, type ReaderResult } from "../readers/reader-result.ts";
import type { SiteDetection } from "../readers/site-detection.ts";
import { collectByAdapter } from "../sites/site-adapters.ts";
import { detectSnapshotSite } from "../sites/snapshot-site.ts";
import { buildMissingItems } from "./missing-items.ts";
import { normalizeToProductPack } from "./product-pack.ts";
import { buildRawProduct } from "./raw-product.ts";

/**
 * Derived from the function, so a member added there reaches the users of this type by itself.
 */
export type CollectionPreflight = ReturnType<typeof preflightSnapshot>;

/** What would be collected of a page, and what is missing. */
export function preflightSnapshot(snapshot: PageSnapshot) {
  const site = detectSnapshotSite(snapshot);
  const collected = collectByAdapter(snapshot, site);
  const rawProduct = buildRawProduct(collected, site, snapshot);
  const productPack = normalizeToProductPack(rawProduct, site, snapshot);
  // Counted from the finished pack, where each item has been given a kind.
  const { images, videos, attachments } = countMedia(productPack.media);
  return {
    site,
    rawProduct,
    fieldCount: Object.keys(productPack).length,
    mediaCount: images,
    videoCount: videos,
    documentCount: attachments,
    missing: buildMissingItems(productPack),
    productPack,
    provenance: buildProvenance(snapshot, site, collected),
  };
}

/** Pictures are all that is neither a video nor a document. */
export function countMedia(media: readonly { kind?: string }[] = []) {
  // Case doesn't matter, and a missing kind counts as a picture: "image", none, "Video" and
  // "document" give 2 images, 1 video and 1 attachment, 4 in total.
  const kinds = media.map(({ kind }) => kind?.toLowerCase());
  const videos = kinds.filter((kind) => kind === "video").length;
  const attachments = kinds.filter((kind) => kind === "document").length;
  return { images: media.length - videos - attachments, videos, attachments, total: media.length };
}

/** How the product's data were come by. */
function buildProvenance(snapshot: PageSnapshot, site: SiteDetection, { fieldSources }: ReaderResult) {
  // The time is that of this call, so two runs over one snapshot differ in `capturedAt`.
  return {
    capturedAt: new Date().toISOString(),
    captureMethod: "visible_page",
    sourceUrl: snapshot.url,
    extractor: `${COLLECTOR_ID}/${site.siteId}`,
    extractorVersion: COLLECTOR_VERSION,
    site,
    fieldSources: fieldSources ?? {},
    manualEdited: false,
    privacy: {
      cookiesCaptured: false,
      requestHeadersCaptured: false,
      browsingDataCleared: false,
      loginBypassed: false,
    },
  };
}
