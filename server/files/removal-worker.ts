import { removeOwnedPaths } from "./owned-path-operations.ts";
import { answerJobs } from "./worker-jobs.ts";

const JOBS = { removeOwnedPaths };

export type RemovalJobs = typeof JOBS;

answerJobs(JOBS);
