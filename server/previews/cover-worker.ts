/*
 * Offers the cover sources as jobs to the thread that cover-thread.ts starts.
 */
import { answerJobs } from "../files/worker-jobs.ts";
import { COVER_SOURCES } from "./cover-sources.ts";

answerJobs(COVER_SOURCES);
