import type { Database } from "better-sqlite3";
import { writeManySidecars } from "../../assets/asset-change.ts";
import type { EmitEvent } from "../../core/event-bus.ts";
import type { WriteMetadata } from "../../db/metadata-sidecar.ts";
import { ASSISTANT } from "./mcp-library.ts";

interface Library {
  db: Database;
  writeMetadata: WriteMetadata;
  emitEvent: EmitEvent;
}

const LOOK_MS = 1_000;

/**
 * Outside assistants work on the library beside the server, which finds in the audit trail what they did. It tells open
 * pages, which would go on from what they showed before, and writes the sidecars.
 * Answers how to stop it.
 */
export function followOutsideAssistants({ db, writeMetadata, emitEvent }: Library): () => void {
  const findNewest = db.prepare<[], number>("SELECT COALESCE(MAX(id), 0) FROM audit_log").pluck();
  // The plus keeps the index of resources out, which would lead through the whole trail.
  const findChanged = db
    .prepare<[number, number, string, string], string>(`
      SELECT DISTINCT resourceId FROM audit_log
      WHERE id > ? AND id <= ? AND actorType = ? AND actor = ? AND +resource = 'models'
    `)
    .pluck();
  let seen = findNewest.get()!;
  const timer = setInterval(() => void look(), LOOK_MS).unref();
  return () => clearInterval(timer);

  async function look(): Promise<void> {
    try {
      const newest = findNewest.get()!;
      if (newest === seen) return;
      const changed = findChanged.all(seen, newest, ASSISTANT.type, ASSISTANT.id);
      seen = newest;
      if (changed.length === 0) return;
      const payload = { ids: changed, count: changed.length }; // one event: pages would tell of thousands one by one
      emitEvent("model.batch_edited", ASSISTANT, null, payload, { persist: false });
      await writeManySidecars({ db, writeMetadata }, changed);
    } catch (error) {
      console.warn("[MCP] Changes could not be followed:", (error as Error).message);
    }
  }
}
