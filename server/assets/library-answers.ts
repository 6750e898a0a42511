import type { Database } from "better-sqlite3";
import { findIndexGaps } from "../db/rebuild-index.ts";
import { isTextIndexSound } from "../db/text-index-check.ts";
import type { OwnedTarget } from "../files/owned-path-operations.ts";
import { listLackingTags } from "./classification/keyword-tags.ts";
import { findSeries } from "./classification/series.ts";
import { findSourceDuplicates } from "./classification/source-duplicates.ts";
import { readFileStats } from "./files/file-stats.ts";
import { countAssets, countAssetTypes, readLibraryStats } from "./list/library-stats.ts";
import { describeLibrary } from "./list/library-summary.ts";
import { createModelList, findModels } from "./list/model-list.ts";
import { type DuplicateKind, findDuplicateNames, listSharedNames } from "./maintenance/duplicate-names.ts";
import { listUnfinishedDownloads } from "./maintenance/unfinished-downloads.ts";
import type { LibraryFolders } from "./places/asset-places.ts";
import { findPlaceUsers } from "./places/place-users.ts";
import { listPurgedPlaces, listStrayOwners } from "./trash/purged-places.ts";
import { listTrash } from "./trash/trash-list.ts";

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
    findPlaceUsers: (DIRS: LibraryFolders, places: readonly OwnedTarget[]) => findPlaceUsers({ db, DIRS }, places),
    listPurgedPlaces: (DIRS: LibraryFolders, ids: readonly string[]) => listPurgedPlaces({ db, DIRS }, ids),
    listStrayOwners: () => listStrayOwners(db),
    listSharedNames: () => listSharedNames(db),
    findSourceDuplicates: () => findSourceDuplicates(db),
    findSeries: () => ({ series: findSeries(db) }),
    listLackingTags: () => listLackingTags(db),
    findDuplicateNames: (kind: DuplicateKind) => findDuplicateNames(db, kind),
    listUnfinishedDownloads: () => listUnfinishedDownloads(db),
    findIndexGaps: () => findIndexGaps(db),
    isTextIndexSound: () => isTextIndexSound(db),
  };
}

type Wanted<Question> = Question extends (db: Database, ...wanted: infer Input) => unknown ? Input : never;
