import { answerJobs } from "../../server/files/worker-jobs.ts";
import { EXPORT_JOBS } from "./export-sources.ts";

answerJobs(EXPORT_JOBS);
