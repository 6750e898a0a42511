import { answerJobs } from "../../files/worker-jobs.ts";
import { stagePackage } from "./package-staging.ts";

const jobs = { stagePackage };
export type PackageJobs = typeof jobs;

answerJobs(jobs);
