import type { Database } from "better-sqlite3";
import type { WriteMetadata } from "../db/metadata-sidecar.ts";
import { createJobRunner } from "../files/worker-jobs.ts";
import type { SidecarJobs } from "./sidecar-worker.ts";

interface Library {
  db: Database;
  DIRS: { metadata: string };
  writeMetadata: WriteMetadata;
}

/** Writes the sidecars of assets by the hundred, beside the event loop. Never fails. */
export function createSidecarThread({ db, DIRS, writeMetadata }: Library): (ids: readonly string[]) => Promise<void> {
  const run = createJobRunner<SidecarJobs>("server/assets/sidecar-worker");
  return async function writeSidecars(ids) {
    if (ids.length === 0) return;
    // Only this very connection sees a library in memory.
    const left = db.memory ? ids : await run("writeSidecars", db.name, DIRS.metadata, ids).catch(() => ids);
    if (db.open) for (const id of left) writeMetadata({ id }); // which says what is wrong, and tries again later
  };
}
