import { createJobRunner } from "../files/worker-jobs.ts";
import type { ListingJobs } from "./listing-worker.ts";

const MODULE = "server/listings/listing-worker";

/** Reads a model file while the server goes on answering. */
export const runAnalysisJob = createJobRunner<ListingJobs>(MODULE);

/** Draws in a thread of its own, so that an analysis needn't wait for the pictures of twenty models. */
export const runDrawingJob = createJobRunner<ListingJobs>(MODULE);
