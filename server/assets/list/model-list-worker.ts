import Database from "better-sqlite3";
import { answerJobs } from "../../files/worker-jobs.ts";
import { createModelList } from "./model-list.ts";
import type { ModelListQuery } from "./model-list-conditions.ts";

const jobs = { answerList };
export type ModelListJobs = typeof jobs;

/** Much of the library's file is read for one answer, and what is mapped needs no copying. */
const HANDLE_SETTINGS = ["query_only = ON", "mmap_size = 2147418112", "temp_store = MEMORY"];

/** A handle of its own sees what any other has written, and lasts as long as the thread: a new one takes twice as long. */
let listModels: ReturnType<typeof createModelList> | undefined;

answerJobs(jobs);

function answerList(library: string, query: ModelListQuery): string {
  listModels ??= openList(library);
  return JSON.stringify(listModels(query));
}

/** The handle may write, though it never does: when it closes last, it has to move the log into the library. */
function openList(library: string): ReturnType<typeof createModelList> {
  const db = new Database(library, { fileMustExist: true });
  for (const setting of HANDLE_SETTINGS) db.pragma(setting);
  return createModelList(db);
}
