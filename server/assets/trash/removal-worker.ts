import { type OwnedTarget, ownedPath } from "../../files/owned-path-operations.ts";
import { endRemovals, removeEmptyFolders, removeOwnedPaths } from "../../files/whole-removal.ts";
import { answerJobs } from "../../files/worker-jobs.ts";
import type { LibraryFolders } from "../places/asset-places.ts";
import { spareOthersFiles } from "../places/unlisted-files.ts";
import { filesOfVersions } from "../versions/kept-files.ts";
import { createFolderSearch } from "./contained-places.ts";
import type { PurgedAsset } from "./purged-places.ts";

const JOBS = { removePlaces, endRemovals };

export type RemovalJobs = typeof JOBS;

answerJobs(JOBS);

/** Looks for others' files only now: they go on saving while thousands of assets go. */
function removePlaces(dirs: LibraryFolders, places: readonly OwnedTarget[], asset: PurgedAsset): void {
  const going = spareOthersFiles([...places, ...filesOfVersions(dirs, asset)], asset);
  const goesAnyway = createFolderSearch(going);
  removeOwnedPaths(going.filter((place) => !goesAnyway(place)));
  for (const { root, name } of places.filter((place) => place.recursive && !going.includes(place))) {
    removeEmptyFolders(ownedPath(root, name)); // only what others have saved stays there
  }
}
