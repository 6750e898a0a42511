import { endRemovals, removeOwnedPaths } from "./whole-removal.ts";
import { answerJobs } from "./worker-jobs.ts";

const JOBS = { removeOwnedPaths, endRemovals };

export type RemovalJobs = typeof JOBS;

answerJobs(JOBS);
