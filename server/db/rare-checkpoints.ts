import { setTimeout as wait } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import { createJobRunner } from "../files/worker-jobs.ts";
import type { CheckpointJobs } from "./checkpoint-worker.ts";

/** For each database, how many works go on at a time and what its setting was before. */
const ongoing = new WeakMap<Database, { works: number; usualPages: number }>();

const PAUSE_MS = 250;
const runInThread = createJobRunner<CheckpointJobs>("server/db/checkpoint-worker");

/**
 * Does work that writes thousands of rows. At every checkpoint the database waits for the disk, and everybody who asks
 * the server waits with it: meanwhile a thread makes them, and ten times as many changes gather before one comes here.
 * That one finds little left to do.
 */
export async function withRareCheckpoints(db: Database, work: () => Promise<void>): Promise<void> {
  const state = ongoing.get(db) ?? {
    works: 0,
    usualPages: db.pragma("wal_autocheckpoint", { simple: true }) as number,
  };
  ongoing.set(db, state);
  state.works += 1;
  if (state.works === 1) void checkpointBeside(db, () => state.works > 0);
  db.pragma(`wal_autocheckpoint = ${state.usualPages * 10}`);
  try {
    await work();
  } finally {
    state.works -= 1;
    if (state.works === 0) {
      ongoing.delete(db);
      if (db.open) db.pragma(`wal_autocheckpoint = ${state.usualPages}`);
    }
  }
}

async function checkpointBeside(db: Database, isWanted: () => boolean): Promise<void> {
  if (db.memory) return;
  for (;;) {
    await wait(PAUSE_MS, undefined, { ref: false });
    if (!isWanted() || !db.open) return;
    await runInThread("checkpoint", db.name).catch(() => {}); // then the next one here has more to do
  }
}
