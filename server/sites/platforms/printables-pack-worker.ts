import { answerJobs } from "../../files/worker-jobs.ts";
import { unpackPack } from "./unpacked-pack.ts";

const jobs = { unpackPack };
export type PackJobs = typeof jobs;

answerJobs(jobs);
