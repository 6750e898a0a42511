import Database from "better-sqlite3";
import { answerJobs } from "../files/worker-jobs.ts";
import { createLibraryAnswers, type LibraryAnswers } from "./library-answers.ts";

const jobs = { answer, answerAsJson };
export type LibraryJobs = typeof jobs;

/** No `mmap_size`: the server writes all the time, and after each change by others the whole file is mapped anew. */
const HANDLE_SETTINGS = ["query_only = ON", "cache_size = -65536", "temp_store = MEMORY"];

/** A handle of its own sees what any other has written, and lasts as long as the thread: a new one takes twice as long. */
let answers: LibraryAnswers | undefined;

answerJobs(jobs);

function answer(library: string, question: keyof LibraryAnswers, input: unknown[]): unknown {
  answers ??= createLibraryAnswers(openLibrary(library));
  return (answers[question] as (...input: unknown[]) => unknown)(...input);
}

function answerAsJson(...asked: Parameters<typeof answer>): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(JSON.stringify(answer(...asked)));
}

/** The handle may write, though it never does: when it closes last, it has to move the log into the library. */
function openLibrary(library: string): Database.Database {
  const db = new Database(library, { fileMustExist: true });
  for (const setting of HANDLE_SETTINGS) db.pragma(setting);
  return db;
}
