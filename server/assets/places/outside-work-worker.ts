import { answerJobs } from "../../files/worker-jobs.ts";
import { OUTSIDE_WORK_JOBS } from "./outside-work.ts";

answerJobs(OUTSIDE_WORK_JOBS);
