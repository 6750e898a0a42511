import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { type AssetVersionSnapshot, type ModelRow, parseArr } from "../../db/asset-record.ts";
import type { WriteMetadata } from "../../db/metadata-sidecar.ts";

/** The named copies of an asset's file list, the oldest first; null for an asset that is gone or in the trash. */
export function listSnapshots(db: Database, assetId: string): AssetVersionSnapshot[] | null {
  return readLists(db, assetId)?.versions ?? null;
}

export function saveSnapshot(
  { db, writeMetadata }: { db: Database; writeMetadata: WriteMetadata },
  assetId: string,
  { name, notes }: { name?: string; notes?: string },
): AssetVersionSnapshot | null {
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
  writeMetadata({ id: assetId });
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
