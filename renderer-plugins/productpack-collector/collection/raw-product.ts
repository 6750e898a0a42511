/*
 * Joins what the readers found with the detected site and a short account of the snapshot, and
 * fills each gap with an empty value.
 */
import type { PageSnapshot } from "../page-snapshot.ts";
import type { ReaderResult } from "../readers/reader-result.ts";
import type { SiteDetection } from "../readers/site-detection.ts";

/** What was found of a product, together with what it was found in. */
interface RawProduct extends Required<Omit<ReaderResult, "source">> {
  /**
   * A literal type: the compiler accepts no other version here.
   */
  rawVersion: "0.1.0";
  sourceUrl: string;
  sourcePlatform: string;
  site: Partial<SiteDetection>;
  /**
   * Only flags and counts; the HTML, pictures and captures themselves aren't copied into it.
   */
  evidence: {
    htmlCaptured: boolean;
    visibleImageCount: number;
    pageBridgeStateCount: number;
    networkCaptureCount: number;
    shopifyProductJson: boolean;
  };
}

export function buildRawProduct(
  { fields = {}, media = [], attachments = [], fieldSources = {}, warnings = [] }: Partial<ReaderResult> = {},
  site: Partial<SiteDetection> = {},
  snapshot: PageSnapshot = {},
): RawProduct {
  // Address and platform are texts in any case: an unknown address becomes "", an unknown platform
  // "generic". The fields themselves stay unchanged, and normalizing reads those instead.
  return {
    rawVersion: "0.1.0",
    sourceUrl: String(fields.sourceUrl || snapshot.url || ""),
    sourcePlatform: String(fields.sourcePlatform || site.siteId || "generic"),
    site,
    fields,
    media,
    attachments,
    fieldSources,
    warnings,
    evidence: {
      htmlCaptured: Boolean(snapshot.html),
      visibleImageCount: snapshot.images?.length ?? 0,
      pageBridgeStateCount: snapshot.pageBridge?.states?.length ?? 0,
      networkCaptureCount: snapshot.networkCaptures?.length ?? 0,
      shopifyProductJson: Boolean(snapshot.platformPayloads?.shopifyProductJson?.data),
    },
  };
}
