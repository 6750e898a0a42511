/*
 * Gathers the assets for an export from the API and refuses any set that isn't complete. A project
 * is read page by page and must keep the same total throughout; a selection is sent as one list of
 * ids and must come back without gaps. Refusals are errors that carry a `code` and their counts,
 * and `exportErrorMessage` later turns these into the text for the user.
 */
import type { ApiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { translate } from "../../shell/i18n.ts";

const maxExportAssets = 50_000;
const exportPageSize = 5_000;
/**
 * Caps the page size that a caller may pass in.
 */
const MAX_PAGE_SIZE = 10_000;

/** Every asset that an export is about to take: all of them, or there is no export. */
export interface ResolvedExport {
  assets: Asset[];
  expected: number;
  resolved: number;
}

type ResolutionProblem =
  | { code: "EXPORT_COLLECTION_MISSING" }
  | { code: "EXPORT_LIMIT_EXCEEDED"; kind: "asset"; actual: number; maximum: number }
  | { code: "EXPORT_SOURCE_SET_CHANGED"; expected: number; resolved: number; currentTotal?: number }
  | { code: "EXPORT_SELECTION_INCOMPLETE"; expected: number; resolved: number; missingIds: string[] };

/** Reads the assets of a project, page by page. */
export async function resolveCollectionExport(
  api: Pick<ApiClient, "get">,
  collectionId: string,
  { pageSize = exportPageSize, maxAssets = maxExportAssets } = {},
): Promise<ResolvedExport> {
  // The id is trimmed first, so one made of blanks is refused before any request.
  const collection = collectionId.trim();
  if (!collection) throw collectionMissing();
  // Zero or an unreadable size falls back to 5,000, a negative one becomes 1, and 20,000 is cut to
  // 10,000.
  const limit = Math.min(Math.max(1, Number(pageSize) || exportPageSize), MAX_PAGE_SIZE);
  const found = new Map<string, Asset>();
  /** Answers how many assets the project has by now. */
  const readPage = async (page: number): Promise<number> => {
    const path = `/api/models?collection=${encodeURIComponent(collection)}&page=${page}&limit=${limit}`;
    const { models = [], total } = await api.get<{ models?: Asset[]; total?: number }>(path);
    // Keyed by id, so an asset that turns up on two pages counts once; assets with a blank id are
    // left out. Either makes the final count fall short of the total.
    for (const asset of models) if (asset.id?.trim() && !found.has(asset.id)) found.set(asset.id, asset);
    return Math.max(0, Number(total) || 0);
  };

  const expected = await readPage(1);
  // The first page already tells the total, so a project over the limit costs one request.
  if (expected > maxAssets) throw limitExceeded("Collection", expected, maxAssets);
  // With 12,001 assets and a limit of 5,000 this reads pages 2 and 3; an empty project needs no
  // more than page 1.
  for (let page = 2; page <= Math.ceil(expected / limit); page++) {
    // Taken before the page is read, so the error reports what was gathered while the total still
    // held.
    const resolved = found.size;
    const currentTotal = await readPage(page);
    if (currentTotal !== expected) throw sourceSetChanged({ expected, resolved, currentTotal });
  }
  const resolved = found.size;
  // A steady total isn't enough: assets may have moved between pages, leaving repeats or gaps. A
  // missing total counts as 0 and is refused here too if assets came with it.
  if (resolved !== expected) throw sourceSetChanged({ expected, resolved });
  return { assets: [...found.values()], expected, resolved };
}

/** Reads the assets of a selection, which may reach beyond those that the page has loaded. */
export async function resolveSelectionExport(
  api: Pick<ApiClient, "post">,
  selectedIds: Iterable<string>,
  { maxAssets = maxExportAssets } = {},
): Promise<ResolvedExport & { missingIds: string[] }> {
  // Ids are trimmed before the set removes repeats, so "b" and " b" count as one. `expected` then
  // is the number of distinct ids.
  const ids = [...new Set([...selectedIds].map((id) => id.trim()).filter(Boolean))];
  const expected = ids.length;
  if (expected === 0) return { assets: [], expected, resolved: 0, missingIds: [] };
  if (expected > maxAssets) throw limitExceeded("Selection", expected, maxAssets);

  const answer = await api.post<ResolvedSelection>("/api/models/export-resolve", { ids });
  const assets = Array.isArray(answer.models) ? answer.models : [];
  const missingIds = Array.isArray(answer.missingIds) ? answer.missingIds.map(String) : [];
  const resolved = assets.length;
  // The server's two counts and the length of the list must all agree with what was asked; a count
  // that is absent fails as well.
  const isComplete = answer.requested === expected && answer.resolved === resolved && resolved === expected;
  if (!isComplete || missingIds.length > 0) throw selectionIncomplete({ expected, resolved, missingIds });
  return { assets, expected, resolved, missingIds };
}

interface ResolvedSelection {
  requested?: number;
  resolved?: number;
  missingIds?: unknown[];
  models?: Asset[];
}

/** What the user is told about an export that couldn't begin. */
export function exportErrorMessage(error: unknown): string {
  const problem = error as ResolutionProblem | null | undefined;
  switch (problem?.code) {
    case "EXPORT_SELECTION_INCOMPLETE":
      // At least 1 is reported, because a selection is also refused when the counts differ by
      // nothing but `missingIds` isn't empty.
      return translate("export.selectionChanged", Math.max(1, problem.expected - problem.resolved));
    case "EXPORT_SOURCE_SET_CHANGED":
      return translate("export.collectionChanged", problem.expected, problem.resolved);
    case "EXPORT_LIMIT_EXCEEDED":
      return translate("export.tooManyAssets", problem.actual, problem.maximum);
    default:
      // Other errors, such as a failed request, have none of these codes and keep their own
      // message where there is one.
      return errorMessage(error ?? "") || translate("export.unknownError");
  }
}

const collectionMissing = () =>
  resolutionError("Collection is no longer available.", { code: "EXPORT_COLLECTION_MISSING" });

const limitExceeded = (source: "Collection" | "Selection", actual: number, maximum: number) =>
  resolutionError(`${source} contains ${actual} assets; the export limit is ${maximum}.`, {
    code: "EXPORT_LIMIT_EXCEEDED",
    kind: "asset",
    actual,
    maximum,
  });

const sourceSetChanged = (counts: { expected: number; resolved: number; currentTotal?: number }) =>
  resolutionError("The collection changed while it was being prepared for export.", {
    code: "EXPORT_SOURCE_SET_CHANGED",
    ...counts,
  });

const selectionIncomplete = (found: { expected: number; resolved: number; missingIds: string[] }) =>
  resolutionError("One or more selected assets are no longer available.", {
    code: "EXPORT_SELECTION_INCOMPLETE",
    ...found,
  });

function resolutionError(message: string, problem: ResolutionProblem): Error & ResolutionProblem {
  // The problem's fields become properties of the error itself, so `exportErrorMessage` can switch
  // on `code` after a catch.
  return Object.assign(new Error(message), problem);
}
