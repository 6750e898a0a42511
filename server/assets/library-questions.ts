import type { Database } from "better-sqlite3";
import { createJobRunner } from "../files/worker-jobs.ts";
import type { WorkerQueueOptions } from "../files/worker-queue.ts";
import { createLibraryAnswers, type LibraryAnswers } from "./library-answers.ts";
import type { LibraryJobs } from "./library-worker.ts";

type Question = keyof LibraryAnswers;
type Input<Asked extends Question> = Parameters<LibraryAnswers[Asked]>;
type Thread = ReturnType<typeof createThreads>[number];
type Answer<Asked extends Question> = ReturnType<LibraryAnswers[Asked]>;

/** So many are looked through in a few milliseconds, which is less than it takes to ask a thread. */
const MAX_ASSETS_READ_AT_ONCE = 5_000;
/** Some thousand files. One asset alone may take longer than all others: each of its saved versions lists them once more. */
const MAX_LIST_BYTES_READ_AT_ONCE = 1_000_000;
/** They look for one file after the other, and a slow disk needs minutes for those of a large trash. */
const ASKING_THE_DISK: readonly Question[] = ["findPlaceUsers", "listPurgedPlaces"];
const DAY_MS = 86_400_000;

/** A second thread answers short questions while the first is busy with a long one. */
const THREADS = 2;
const KEPT_FOR_MS = 60_000;
/** The files of a million assets are matched in memory. */
const HEAP_MIB = 2048;

/** Each library that was asked, by its connection. */
const libraries = new WeakMap<Database, ReturnType<typeof openForQuestions>>();

/** Asks about the library as a whole. A large one is read in a thread, so that nobody else waits for the answer. */
export async function askLibrary<Asked extends Question>(
  db: Database,
  question: Asked,
  ...input: Input<Asked>
): Promise<Answer<Asked>> {
  const library = openOnce(db);
  if (library.isQuick(question)) return library.answer(question, input);
  return (await library.inThread(question, (run) => run("answer", db.name, question, input))) as Answer<Asked>;
}

/** The same as JSON, for long answers: writing it would hold up the others, too. */
export async function askLibraryForJson<Asked extends Question>(
  db: Database,
  question: Asked,
  ...input: Input<Asked>
): Promise<Buffer> {
  const library = openOnce(db);
  if (library.isQuick(question)) return Buffer.from(JSON.stringify(library.answer(question, input)));
  const { buffer } = await library.inThread(question, (run) => run("answerAsJson", db.name, question, input));
  return Buffer.from(buffer);
}

function openOnce(db: Database) {
  const library = libraries.get(db) ?? openForQuestions(db);
  libraries.set(db, library);
  return library;
}

function openForQuestions(db: Database) {
  const answers = createLibraryAnswers(db);
  const readLastRow = db.prepare<[], number | null>("SELECT MAX(rowid) FROM models").pluck();
  const findLongList = db.prepare<object>(`
    SELECT 1 FROM models
    WHERE octet_length(files) > @bytes OR octet_length(versions) > @bytes
    LIMIT 1
  `);
  const threads = createThreads();
  const patientThreads = createThreads({ timeoutMs: DAY_MS });
  return { isQuick, answer, inThread };

  function isQuick(question: Question): boolean {
    if (db.memory) return true; // only this very connection sees it
    if (ASKING_THE_DISK.includes(question) || (readLastRow.get() ?? 0) > MAX_ASSETS_READ_AT_ONCE) return false;
    return !findLongList.get({ bytes: MAX_LIST_BYTES_READ_AT_ONCE });
  }

  function answer<Asked extends Question>(question: Asked, input: Input<Asked>): Answer<Asked> {
    const find = answers[question] as (...input: Input<Asked>) => Answer<Asked>;
    return find(...input);
  }

  async function inThread<Result>(question: Question, work: (run: Thread["run"]) => Promise<Result>): Promise<Result> {
    const able = ASKING_THE_DISK.includes(question) ? patientThreads : threads;
    const leastBusy = able.reduce((best, thread) => (thread.waiting < best.waiting ? thread : best));
    leastBusy.waiting++;
    try {
      return await work(leastBusy.run);
    } finally {
      leastBusy.waiting--;
    }
  }
}

function createThreads(options?: Pick<WorkerQueueOptions, "timeoutMs">) {
  return Array.from({ length: THREADS }, () => {
    const run = createJobRunner<LibraryJobs>("server/assets/library-worker", {
      idleMs: KEPT_FOR_MS,
      heapMib: HEAP_MIB,
      ...options,
    });
    return { run, waiting: 0 };
  });
}
