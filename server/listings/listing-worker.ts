/*
 * Answers jobs sent to this worker: reading a model's print facts and drawing pictures.
 */
import { answerJobs } from "../files/worker-jobs.ts";
import { readPrintFacts } from "./analysis/print-facts.ts";
import { drawModel, drawView } from "./pictures/model-pictures.ts";

const jobs = { readPrintFacts, drawModel, drawView };
export type ListingJobs = typeof jobs;

answerJobs(jobs);
