import { copyInTurn, measureFiles } from "./copies-in-turn.ts";
import { copyBytes } from "./file-copy.ts";
import { answerJobs } from "./worker-jobs.ts";

const JOBS = { copyBytes, copyInTurn, measureFiles };

export type FileCopyJobs = typeof JOBS;

answerJobs(JOBS);
