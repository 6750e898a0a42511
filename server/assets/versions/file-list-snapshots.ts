import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { type AssetVersionSnapshot, type ModelRow, parseArr } from "../../db/asset-record.ts";
import { type AssetPlace, findOwnFile } from "../../files/asset-files.ts";
import { containedPath } from "../../files/contained-path.ts";
import { syncContent } from "../../files/disk-sync.ts";
import { createFileCopier } from "../../files/file-copy.ts";
import { type ChangeServices, noteWork } from "../asset-change.ts";
import { changeAssetFiles } from "../unfinished-assets.ts";
import type { NotedFolders } from "../unfinished-notes.ts";
import { folderOfSnapshot } from "./kept-files.ts";

type Library = Pick<ChangeServices, "auditLog" | "writeMetadata"> & { db: Database; DIRS: NotedFolders };

const copyFile = createFileCopier();

/** The named copies of an asset's file list, the oldest first; null for an asset that is gone or in the trash. */
export function listSnapshots(db: Database, assetId: string): AssetVersionSnapshot[] | null {
  return readLists(db, assetId)?.versions ?? null;
}

/** Keeps the files, too: other programs save over those that they are given, and a list alone would bring nothing back. */
export async function saveSnapshot(
  library: Library,
  assetId: string,
  { name, notes }: { name?: string; notes?: string },
  actor?: EventActor,
): Promise<AssetVersionSnapshot | null> {
  const { db, DIRS } = library;
  const snapshot = await changeAssetFiles(library, assetId, async (writer) => {
    const asset = readLists(db, assetId);
    if (!asset) return null;
    const { files, versions } = asset;
    const title = name || `v${versions.length + 1}`;
    const saved = { id: randomUUID(), name: title, notes: notes ?? "", files, savedAt: new Date().toISOString() };
    const folder = containedPath(DIRS.downloads, folderOfSnapshot(asset, saved));
    try {
      await keepFiles(DIRS, asset, folder);
      writer.commit(() => {
        const update = db.prepare("UPDATE models SET versions = ? WHERE id = ? AND deleted = 0");
        const { changes } = update.run(JSON.stringify([...versions, saved]), assetId);
        if (changes === 0) throw assetGone;
      });
      return saved;
    } catch (error) {
      rmSync(folder, { recursive: true, force: true });
      if (error === assetGone) return null;
      throw error;
    }
  });
  if (!snapshot) return null;
  library.writeMetadata({ id: assetId });
  noteWork(library, [assetId], actor);
  return snapshot;
}

const assetGone = new Error("The asset went to the trash while its files were copied.");

async function keepFiles(
  DIRS: NotedFolders,
  asset: AssetPlace & { files: readonly AssetFileEntry[] },
  folder: string,
): Promise<void> {
  const own = new Map(asset.files.map((entry) => [entry.localName, findOwnFile(DIRS, asset, entry)]));
  for (const [localName, path] of own) if (path) await copyFile(path, join(folder, localName!));
  await syncContent([folder]);
}

function readLists(db: Database, assetId: string) {
  const row = db
    .prepare<[string], Pick<ModelRow, "folder" | "files" | "versions">>(
      "SELECT folder, files, versions FROM models WHERE id = ? AND deleted = 0",
    )
    .get(assetId);
  return (
    row && {
      folder: row.folder,
      files: parseArr<AssetFileEntry>(row.files),
      versions: parseArr<AssetVersionSnapshot>(row.versions),
    }
  );
}
