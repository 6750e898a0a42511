import type { Database } from "better-sqlite3";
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
 * Outside assistants work on the library beside the server, which finds in the audit trail what they did. It writes the
 * sidecars, and tells open pages: from what these showed before, the user's next change would undo the assistant's.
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
  const timer = setInterval(look, LOOK_MS).unref();
  return () => clearInterval(timer);

  function look(): void {
    try {
      const newest = findNewest.get()!;
      if (newest === seen) return;
      const changed = findChanged.all(seen, newest, ASSISTANT.type, ASSISTANT.id);
      seen = newest;
      for (const id of changed) {
        writeMetadata({ id });
        emitEvent("model.updated", ASSISTANT, null, { id }, { persist: false });
      }
    } catch (error) {
      console.warn("[MCP] Changes could not be followed:", (error as Error).message);
    }
  }
}
