import { copyBytes } from "./file-copy.ts";
import { answerJobs } from "./worker-jobs.ts";

answerJobs({ copyBytes });
