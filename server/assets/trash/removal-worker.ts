import type { OwnedTarget } from "../../files/owned-path-operations.ts";
import { endRemovals, removeOwnedPaths } from "../../files/whole-removal.ts";
import { answerJobs } from "../../files/worker-jobs.ts";
import { type ListedAsset, spareOthersFiles } from "../places/unlisted-files.ts";

const JOBS = { removePlaces, endRemovals };

export type RemovalJobs = typeof JOBS;

answerJobs(JOBS);

/** Looks for others' files only now: they go on saving while thousands of assets go. */
function removePlaces(places: readonly OwnedTarget[], asset: ListedAsset): void {
  removeOwnedPaths(spareOthersFiles(places, asset));
}
