/*
 * Answers two requests about a product: check runs one channel or all of them and gives the first
 * issues of each level, and listIssues gives a later page of one level. Both name the product's
 * state by a snapshot, a checksum over what the channels look at. check signs that snapshot into
 * its cursors, and listIssues makes it afresh and refuses a cursor whose snapshot differs. Results
 * for a single channel are cached under the same snapshot.
 */
import type { Database } from "better-sqlite3";
import { Failure } from "../../../common/failure.ts";
import { nowIso } from "../../../common/product/product-record.ts";
import type {
  ChannelReadiness,
  ReadinessAnswer,
  ReadinessIssuePage,
  ReadinessLevel,
} from "../../../common/product/readiness.ts";
import type { AssetRecord } from "../../db/asset-record.ts";
import { createParseCache } from "../../files/parse-cache.ts";
import { checksumBuffer } from "../package/package-checksums.ts";
import { type ProductAsset, readLinkedAssets } from "../product-asset.ts";
import { getProductPackRegistryRevision } from "../productpack-registry.ts";
import { validateProductPackAll, validateProductPackForPlatform } from "./channel-readiness.ts";
import type { ReadinessContext } from "./readiness-context.ts";
import { createReadinessCursors } from "./readiness-cursor.ts";

/** How many issues of a level come with the answer itself. */
const READINESS_ISSUE_PAGE_SIZE = 50;
/**
 * Each product and channel pair takes one entry.
 */
const READINESS_CACHE_MAX_ENTRIES = 32;

const invalidCursor = () =>
  new Failure(400, "Readiness issue cursor is invalid.", { code: "READINESS_CURSOR_INVALID" });
const offsetOutside = () =>
  new Failure(400, "Readiness issue cursor offset is outside the result set.", { code: "READINESS_CURSOR_INVALID" });
const snapshotChanged = (snapshot: string) =>
  new Failure(409, "Product readiness changed. Refresh the channel check.", {
    code: "READINESS_SNAPSHOT_CHANGED",
    snapshot,
  });

/** Checks products for sales channels. Long lists of issues come in pages, which belong to one state of the product. */
export function createProductReadiness(db: Database) {
  // The signing key lives as long as this object, so a cursor from an earlier one fails to decode
  // and ends as a 400, not as a 409.
  const cursors = createReadinessCursors();
  const checked = createParseCache<ChannelReadiness>(READINESS_CACHE_MAX_ENTRIES);
  return { check, listIssues };

  /** Without a channel, all of them. */
  function check(product: ProductAsset, platform: string): ReadinessAnswer {
    // The same page size limits the lists here and is the offset of the cursors in cursorsAfter;
    // if the two differed, issues would be skipped or shown twice.
    const context = { ...contextOf(product), issueLimitPerLevel: READINESS_ISSUE_PAGE_SIZE };
    const snapshot = snapshotOf(product, platform || "all", context.linkedAssets);
    const results = platform
      ? [checkOnce(snapshot, product, platform, context)]
      : validateProductPackAll(product.properties, context);
    return {
      success: true,
      assetId: product.id,
      checkedAt: nowIso(),
      snapshot,
      platforms: results.map((result) => ({ ...result, snapshot, issueCursors: cursorsAfter(result, snapshot) })),
    };
  }

  function listIssues(
    product: ProductAsset,
    { platform, cursor, limit }: { platform: string; cursor: string; limit: number },
  ): ReadinessIssuePage {
    // Decoding comes first, so a cursor that can't be read costs no database access.
    const place = cursors.decode(cursor);
    if (!place) throw invalidCursor();
    const context = contextOf(product);
    const snapshot = snapshotOf(product, platform, context.linkedAssets);
    if (place.snapshot !== snapshot) throw snapshotChanged(snapshot);

    const { level, offset } = place;
    const issueWindow = { level, offset, limit };
    // This goes past the cache, whose results hold the first page of each level and not the window
    // asked for here.
    const result = validateProductPackForPlatform(platform, product.properties, { ...context, issueWindow });
    const items = { error: result.errors, warning: result.warnings, suggestion: result.suggestions }[level];
    const total = result.issueCounts[level];
    if (offset > total) throw offsetOutside(); // the cursor of a check of all channels: another one counted more
    // Counted by what came back, not by the limit. Of 120 issues with a limit of 50, offset 50
    // leads on to 100, and the 20 items there reach 120, where null ends the list.
    const next = offset + items.length;
    const nextCursor = next < total ? cursors.encode({ snapshot, level, offset: next }) : null;
    return { success: true, assetId: product.id, platform, level, snapshot, total, items, nextCursor };
  }

  function contextOf({ id, files }: ProductAsset): ReadinessContext & { linkedAssets: AssetRecord[] } {
    return { assetId: id, files, linkedAssets: readLinkedAssets(db, id) };
  }

  function checkOnce(snapshot: string, { id, properties }: ProductAsset, platform: string, context: ReadinessContext) {
    // The snapshot isn't part of the key: a newer state takes the place of the older one.
    const key = `${id} ${platform}`;
    const known = checked.get(key, snapshot);
    if (known) return known;
    const result = validateProductPackForPlatform(platform, properties, context);
    checked.set(key, snapshot, result);
    return result;
  }

  // Relies on issueCounts being full totals while the lists are cut: 50 issues give null, 51 give
  // a cursor with offset 50.
  function cursorsAfter({ issueCounts }: ChannelReadiness, snapshot: string): Record<ReadinessLevel, string | null> {
    const offset = READINESS_ISSUE_PAGE_SIZE;
    const after = (level: ReadinessLevel) =>
      issueCounts[level] > offset ? cursors.encode({ snapshot, level, offset }) : null;
    return { error: after("error"), warning: after("warning"), suggestion: after("suggestion") };
  }
}

/** Names the state of all that a check looks at. Each change of the record itself raises the version. */
function snapshotOf(product: AssetRecord, platform: string, linkedAssets: readonly AssetRecord[]): string {
  // The product's version says nothing of linked assets, files or registered channels, so these
  // are put in on their own. The platform is in it too: a cursor made for one named channel
  // doesn't fit another.
  const state = {
    id: product.id,
    version: product.version,
    platform,
    registryRevision: getProductPackRegistryRevision(),
    files: fileState(product),
    linkedState: linkedAssets.map((asset) => ({ id: asset.id, version: asset.version, files: fileState(asset) })),
  };
  return checksumBuffer(JSON.stringify(state)).slice(0, 24);
}

/**
 * The order of the files counts. A missing size and a size of 0 look the same.
 */
function fileState({ files }: AssetRecord) {
  return files.map(({ localName, name, size, downloaded, role }) => [
    localName || name || "",
    size || 0,
    Boolean(downloaded),
    role || "",
  ]);
}
