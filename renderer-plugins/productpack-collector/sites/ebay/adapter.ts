import type { PageSnapshot } from "../../page-snapshot.ts";
import { collectWithCommonReaders } from "../../readers/common-readers.ts";
import { mergeReadResults } from "../../readers/merge.ts";
import type { ReaderResult } from "../../readers/reader-result.ts";
import type { SiteDetection } from "../../readers/site-detection.ts";
import { type SiteAdapter, withAdapterSource, withOwnMedia } from "../site-adapter.ts";
import { isEbayBlockedSnapshot, readEbayPage } from "./item-page.ts";
import { normalizeEbayImageUrl } from "./item-pictures.ts";

/** Reads an item on eBay. */
export const collectEbay: SiteAdapter = (snapshot, site) => {
  const item = readEbayPage(snapshot);
  const shown = readShownPage(snapshot, site);
  const merged = mergeReadResults([shown, item]);
  const product: ReaderResult = {
    ...merged,
    fields: { ...merged.fields, sourcePlatform: "ebay", platform: "ebay" },
    fieldSources: {
      ...merged.fieldSources,
      sourcePlatform: { source: "adapter", path: "ebay.sourcePlatform", confidence: 0.95 },
      platform: { source: "adapter", path: "ebay.platform", confidence: 0.95 },
    },
    media: shown?.media ?? [],
  };
  return withAdapterSource(withOwnMedia(product, item.media, snapshot.url), "ebay", 0.82);
};

/** What the page shows in all; of a page that the site has put in the item's place, nothing belongs to the item. */
function readShownPage(snapshot: PageSnapshot, site: SiteDetection): ReaderResult | undefined {
  if (isEbayBlockedSnapshot(snapshot)) return undefined;
  const { media, ...shown } = collectWithCommonReaders(snapshot, site);
  // In one size, pictures that the item has, too, are found to be the same.
  return {
    ...shown,
    media: media.map((item) => ({ ...item, url: normalizeEbayImageUrl(item.url, snapshot.url ?? "") })),
  };
}
