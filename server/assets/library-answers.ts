import type { Database } from "better-sqlite3";
import { listLackingTags } from "./classification/keyword-tags.ts";
import { findSeries } from "./classification/series.ts";
import { findSourceDuplicates } from "./classification/source-duplicates.ts";
import { readFileStats } from "./files/file-stats.ts";
import { countAssets, countAssetTypes, readLibraryStats } from "./list/library-stats.ts";
import { describeLibrary } from "./list/library-summary.ts";
import { createModelList, findModels } from "./list/model-list.ts";
import { type DuplicateKind, findDuplicateNames, listSharedNames } from "./maintenance/duplicate-names.ts";
import { listUnfinishedDownloads } from "./maintenance/unfinished-downloads.ts";
import { listTrash } from "./trash/trash.ts";

export type LibraryAnswers = ReturnType<typeof createLibraryAnswers>;

/**
 * What is asked about the library as a whole, and takes the longer the more assets it has. Each answer comes from the
 * library's file alone and changes nothing, so that a thread can give it; `askLibrary` is the way to it.
 */
export function createLibraryAnswers(db: Database) {
  return {
    listModels: createModelList(db),
    findModels: (...wanted: Wanted<typeof findModels>) => findModels(db, ...wanted),
    readLibraryStats: () => readLibraryStats(db),
    countAssets: () => countAssets(db),
    countAssetTypes: () => countAssetTypes(db),
    describeLibrary: () => describeLibrary(db),
    readFileStats: () => readFileStats(db),
    listTrash: () => listTrash(db),
    listSharedNames: () => listSharedNames(db),
    findSourceDuplicates: () => findSourceDuplicates(db),
    findSeries: () => ({ series: findSeries(db) }),
    listLackingTags: () => listLackingTags(db),
    findDuplicateNames: (kind: DuplicateKind) => findDuplicateNames(db, kind),
    listUnfinishedDownloads: () => listUnfinishedDownloads(db),
  };
}

type Wanted<Question> = Question extends (db: Database, ...wanted: infer Input) => unknown ? Input : never;
