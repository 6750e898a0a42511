/*
 * Compares what the product pack asked for with what was downloaded, and puts fields, media and
 * cover into one summary with a status for each.
 */
import type { CoverResult } from "./product-cover.ts";
import { type CollectionPreflight, countMedia } from "./product-preflight.ts";
import type { AttachResult } from "./remote-media.ts";

export type MediaStatus = "not-requested" | "failed" | "partial" | "completed";

/** What of a product has arrived in the library, once it is there. */
export function summarizeCollectionOutcome(
  { fieldCount, productPack }: CollectionPreflight,
  { files, skipped, errors }: AttachResult,
  { ok, skipped: isCoverSkipped, reason, error }: CoverResult,
) {
  // Counts the pack's media, so an item without a web address is requested here too. With 3
  // requested, 1 skipped and 2 attached, failed is 1 and the status "partial".
  const requested = countMedia(productPack.media);
  const attached = countMedia(files);
  const failed = Math.max(0, requested.total - attached.total);
  return {
    fields: { collected: fieldCount, written: fieldCount, failed: 0 },
    media: { status: mediaStatus(requested.total, attached.total), requested, attached, failed, skipped, errors },
    cover: { status: coverStatus(ok, isCoverSkipped), reason, error },
  };
}

function mediaStatus(requested: number, attached: number): MediaStatus {
  if (requested === 0) return "not-requested";
  if (attached === 0) return "failed";
  return attached < requested ? "partial" : "completed";
}

/**
 * A cover that is set counts as completed, whatever `isSkipped` says.
 */
function coverStatus(isSet: boolean, isSkipped = false) {
  if (isSet) return "completed";
  return isSkipped ? "skipped" : "failed";
}
