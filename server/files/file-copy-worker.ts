import { copyBytes } from "./file-copy.ts";
import { copyInTurn, measureFiles } from "./ordered-copies.ts";
import { answerJobs } from "./worker-jobs.ts";

const JOBS = { copyBytes, copyInTurn, measureFiles };

export type FileCopyJobs = typeof JOBS;

answerJobs(JOBS);
