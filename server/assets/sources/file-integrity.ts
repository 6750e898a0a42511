import type { Database } from "better-sqlite3";
import type { EmitEvent } from "../../core/event-bus.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { forEachAsset } from "../library-walk.ts";
import type { LibraryFolders } from "../places/asset-places.ts";
import { hasFoundFolder, noteFoundFolder } from "../places/found-folder.ts";
import { isDiskThere } from "../places/storage-disk.ts";
import { hasManagedFiles, managedEntries } from "./managed-entries.ts";

export interface ReanchorServices {
  db: Database;
  DIRS: LibraryFolders;
  emitEvent: EmitEvent;
}

/** Each change of an asset also updates the text index, so "seen again" is written for many at once. */
const SEEN_AT_ONCE = 100;
/** Whoever changes an asset while its files are looked for leaves it to the next check. */
const IS_AS_SEEN = `
  deleted = 0 AND folder IS @folder AND files IS @files AND sync_state IS @sync_state AND metaSourceMap IS @metaSourceMap
`;

/**
 * Marks the assets whose managed files have gone missing, and takes the mark from those whose files are back at their
 * place. Answers how many it marked.
 */
export async function checkIntegrity({ db, DIRS, emitEvent }: ReanchorServices, signal?: AbortSignal): Promise<number> {
  const markOrphaned = db.prepare(`
    UPDATE models SET sync_state = 'orphaned', metaSourceMap = @latestMap, version = version + 1
    WHERE id = @id AND ${IS_AS_SEEN}
  `);
  const markHealed = db.prepare(`
    UPDATE models SET sync_state = 'ok', last_seen_at = datetime('now'), version = version + 1
    WHERE id = @id AND ${IS_AS_SEEN}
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

  async function visit(asset: ModelRow, giveWay: () => Promise<void>): Promise<void> {
    if (managedEntries(asset).length === 0) return;
    const { id, name, folder, files, sync_state, metaSourceMap } = asset;
    const isPresent = await hasManagedFiles(DIRS, asset, giveWay);
    const wasOrphaned = sync_state === "orphaned";
    const seenAsset = { id, folder, files, sync_state, metaSourceMap };
    if (isPresent && !wasOrphaned) {
      seen.push(id);
      if (seen.length === SEEN_AT_ONCE) noteSeen();
    } else if (isPresent) {
      if (markHealed.run(seenAsset).changes === 0) return;
      emitEvent("model.reanchored", "system", "reanchor", { id, name, method: "self_healed" });
    } else if (!wasOrphaned && isDiskThere(DIRS.downloads)) {
      // The lost state may have been the only thing that told of a found folder.
      const latestMap = hasFoundFolder(asset) ? noteFoundFolder(metaSourceMap) : metaSourceMap;
      if (markOrphaned.run({ ...seenAsset, latestMap }).changes === 0) return;
      orphaned++;
      emitEvent("model.orphaned", "system", "reanchor", { id, name });
    }
  }

  function noteSeen(): void {
    markSeen.run(JSON.stringify(seen));
    seen = [];
  }
}
