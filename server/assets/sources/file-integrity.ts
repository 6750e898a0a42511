import type { Database } from "better-sqlite3";
import type { EmitEvent } from "../../core/event-bus.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { forEachAsset } from "../library-walk.ts";
import type { LibraryFolders } from "../places/asset-places.ts";
import { hasFoundFolder, noteFoundFolder } from "../places/found-folder.ts";
import { findManagedFiles, managedEntries } from "./managed-entries.ts";

export interface ReanchorServices {
  db: Database;
  DIRS: LibraryFolders;
  emitEvent: EmitEvent;
}

/** Each change of an asset also updates the text index, so "seen again" is written for many at once. */
const SEEN_AT_ONCE = 100;

/**
 * Marks the assets whose managed files have gone missing, and takes the mark from those whose files are back at their
 * place. Answers how many it marked.
 */
export async function checkIntegrity({ db, DIRS, emitEvent }: ReanchorServices, signal?: AbortSignal): Promise<number> {
  const markOrphaned = db.prepare(`
    UPDATE models SET sync_state = 'orphaned', metaSourceMap = ?, version = version + 1
    WHERE id = ?
  `);
  const markHealed = db.prepare(`
    UPDATE models SET sync_state = 'ok', last_seen_at = datetime('now'), version = version + 1
    WHERE id = ?
  `);
  const markSeen = db.prepare(`
    UPDATE models SET last_seen_at = datetime('now')
    WHERE id IN (SELECT value FROM json_each(?))
  `);
  let seen: string[] = [];
  let orphaned = 0;
  await forEachAsset(db, "deleted = 0", visit, signal);
  noteSeen();
  return orphaned;

  function visit(asset: ModelRow): void {
    if (managedEntries(asset).length === 0) return;
    const { id, name, sync_state, metaSourceMap } = asset;
    const isPresent = findManagedFiles(DIRS, asset) !== null;
    const wasOrphaned = sync_state === "orphaned";
    if (isPresent && !wasOrphaned) {
      seen.push(id);
      if (seen.length === SEEN_AT_ONCE) noteSeen();
    } else if (isPresent) {
      markHealed.run(id);
      emitEvent("model.reanchored", "system", "reanchor", { id, name, method: "self_healed" });
    } else if (!wasOrphaned) {
      // The lost state may have been the only thing that told of a found folder.
      markOrphaned.run(hasFoundFolder(asset) ? noteFoundFolder(metaSourceMap) : metaSourceMap, id);
      orphaned++;
      emitEvent("model.orphaned", "system", "reanchor", { id, name });
    }
  }

  function noteSeen(): void {
    markSeen.run(JSON.stringify(seen));
    seen = [];
  }
}
