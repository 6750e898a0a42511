import type { Database } from "better-sqlite3";
import { oneAtATime } from "../../common/one-at-a-time.ts";
import { dropCopiedVersion } from "../db/copied-versions.ts";
import { createSidecarWriter, type WriteMetadata } from "../db/metadata-sidecar.ts";
import { createJobRunner } from "../files/worker-jobs.ts";
import type { SidecarJobs } from "./sidecar-worker.ts";

interface Library {
  db: Database;
  DIRS: { metadata: string };
}

/** Some thousand files, whose sidecar takes a tenth of a second. */
const MAX_LIST_BYTES_WRITTEN_AT_ONCE = 1_000_000;
/** The sidecar of half a million files has 300 MB. */
const HEAP_MIB = 2048;

/**
 * Writes the sidecar of an asset at once, but that of a huge one beside the event loop: with each edit everybody would have
 * to wait for it. One that the end of the process cuts off is made up for at the next start.
 */
export function createMetadataWriter({ db, DIRS }: Library): WriteMetadata {
  const writeMetadata = createSidecarWriter(db, DIRS);
  const writeInThread = createSidecarThread({ db, DIRS, writeMetadata });
  const findHuge = db.prepare<object>(`
    SELECT 1 FROM models
    WHERE id = @id AND (octet_length(files) > @bytes OR octet_length(versions) > @bytes)
  `);
  const inTurn = oneAtATime();
  const waiting = new Set<string>();
  return function writeSidecar({ id }) {
    if (!isHuge(id)) {
      writeMetadata({ id });
      return;
    }
    waiting.add(id);
    void inTurn(async () => {
      const ids = [...waiting];
      waiting.clear();
      await writeInThread(ids);
    });
  };

  /** A closed library can't be asked: the writer says so, and never fails. */
  function isHuge(id: string): boolean {
    return db.open && !db.memory && findHuge.get({ id, bytes: MAX_LIST_BYTES_WRITTEN_AT_ONCE }) !== undefined;
  }
}

/** Writes the sidecars of assets by the hundred, beside the event loop. Never fails. */
export function createSidecarThread({
  db,
  DIRS,
  writeMetadata,
}: Library & { writeMetadata: WriteMetadata }): (ids: readonly string[]) => Promise<void> {
  const run = createJobRunner<SidecarJobs>("server/assets/sidecar-worker", { heapMib: HEAP_MIB });
  return async function writeSidecars(ids) {
    if (ids.length === 0) return;
    // Only this very connection sees a library in memory.
    const left = db.memory ? ids : await run("writeSidecars", db.name, DIRS.metadata, ids).catch(() => ids);
    if (!db.open) return;
    for (const id of left) writeMetadata({ id }); // which says what is wrong, and tries again later
    for (const id of ids) if (!left.includes(id)) dropCopiedVersion(db, id);
  };
}
