import type { Database } from "better-sqlite3";
import { createJobRunner } from "../../files/worker-jobs.ts";
import { createModelList } from "./model-list.ts";
import type { ModelListQuery } from "./model-list-conditions.ts";
import type { ModelListJobs } from "./model-list-worker.ts";

/** So many are listed in a few milliseconds, which is less than it takes to ask a thread. */
const MAX_ASSETS_LISTED_AT_ONCE = 5_000;

/** A second thread answers short questions while the first is busy with a long one. */
const THREADS = 2;
const KEPT_FOR_MS = 60_000;
/** The files of a million assets are matched in memory. */
const HEAP_MIB = 2048;

/** Answers the library view as JSON. A large library is searched in a thread, so that nobody else waits for it. */
export function createModelListAnswer(db: Database): (query: ModelListQuery) => Promise<string> {
  const listModels = createModelList(db);
  const readLastRow = db.prepare<[], number | null>("SELECT MAX(rowid) FROM models").pluck();
  const threads = Array.from({ length: THREADS }, createThread);
  return async function answerList(query) {
    // Only this very connection sees a library in memory.
    if (db.memory || (readLastRow.get() ?? 0) <= MAX_ASSETS_LISTED_AT_ONCE) return JSON.stringify(listModels(query));
    const leastBusy = threads.reduce((best, thread) => (thread.waiting < best.waiting ? thread : best));
    leastBusy.waiting++;
    try {
      return await leastBusy.run("answerList", db.name, query);
    } finally {
      leastBusy.waiting--;
    }
  };
}

function createThread() {
  const run = createJobRunner<ModelListJobs>("server/assets/list/model-list-worker", {
    idleMs: KEPT_FOR_MS,
    heapMib: HEAP_MIB,
  });
  return { run, waiting: 0 };
}
