import type { Database } from "better-sqlite3";

/** For each database, how many works go on at a time and what its setting was before. */
const ongoing = new WeakMap<Database, { works: number; usualPages: number }>();

/**
 * Does work that writes thousands of rows. At every checkpoint the database waits for the disk, and everybody who asks
 * the server waits with it: meanwhile ten times as many changes gather before one comes.
 */
export async function withRareCheckpoints(db: Database, work: () => Promise<void>): Promise<void> {
  const state = ongoing.get(db) ?? {
    works: 0,
    usualPages: db.pragma("wal_autocheckpoint", { simple: true }) as number,
  };
  ongoing.set(db, state);
  state.works += 1;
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
