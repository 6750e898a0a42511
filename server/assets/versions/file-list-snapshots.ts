import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { type AssetVersionSnapshot, type ModelRow, parseArr } from "../../db/asset-record.ts";
import { type ChangeServices, noteWork } from "../asset-change.ts";

/** The named copies of an asset's file list, the oldest first; null for an asset that is gone or in the trash. */
export function listSnapshots(db: Database, assetId: string): AssetVersionSnapshot[] | null {
  return readLists(db, assetId)?.versions ?? null;
}

export function saveSnapshot(
  library: Pick<ChangeServices, "auditLog" | "writeMetadata"> & { db: Database },
  assetId: string,
  { name, notes }: { name?: string; notes?: string },
  actor?: EventActor,
): AssetVersionSnapshot | null {
  const { db } = library;
  const lists = readLists(db, assetId);
  if (!lists) return null;
  const snapshot: AssetVersionSnapshot = {
    id: randomUUID(),
    name: name || `v${lists.versions.length + 1}`,
    notes: notes ?? "",
    files: lists.files,
    savedAt: new Date().toISOString(),
  };
  db.prepare("UPDATE models SET versions = ? WHERE id = ?").run(JSON.stringify([...lists.versions, snapshot]), assetId);
  library.writeMetadata({ id: assetId });
  noteWork(library, [assetId], actor);
  return snapshot;
}

function readLists(db: Database, assetId: string) {
  const row = db
    .prepare<[string], Pick<ModelRow, "files" | "versions">>(
      "SELECT files, versions FROM models WHERE id = ? AND deleted = 0",
    )
    .get(assetId);
  return row && { files: parseArr<AssetFileEntry>(row.files), versions: parseArr<AssetVersionSnapshot>(row.versions) };
}
