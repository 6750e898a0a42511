import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { Failure } from "../../../common/failure.ts";
import { type AssetVersionSnapshot, type ModelRow, parseArr } from "../../db/asset-record.ts";
import { type AssetPlace, findOwnFile } from "../../files/asset-files.ts";
import { containedPath } from "../../files/contained-path.ts";
import { createFileCopier, SOURCE_CHANGED, sourceChanged } from "../../files/file-copy.ts";
import { findWritten } from "../../files/file-state.ts";
import { STILL_WRITTEN, waitForRest } from "../../files/files-at-rest.ts";
import type { AtomicImportWriter } from "../../files/import-atomic-writer.ts";
import { type ChangeServices, noteWork } from "../asset-change.ts";
import { changeAssetFiles } from "../unfinished-assets.ts";
import type { NotedFolders } from "../unfinished-notes.ts";
import { folderOfVersion, nameInVersion } from "./kept-files.ts";

type Library = Pick<ChangeServices, "auditLog" | "writeMetadata"> & { db: Database; DIRS: NotedFolders };

const copyFile = createFileCopier();

/** The named copies of an asset's file list, the oldest first; null for an asset that is gone or in the trash. */
export function listSnapshots(db: Database, assetId: string): AssetVersionSnapshot[] | null {
  return readLists(db, assetId)?.versions ?? null;
}

/**
 * Keeps the asset's own files, too: other programs save over those that they are given, and a list alone would bring
 * nothing back.
 */
export async function saveSnapshot(
  library: Library,
  assetId: string,
  { name, notes }: { name?: string; notes?: string },
  actor?: EventActor,
): Promise<AssetVersionSnapshot> {
  const { db, DIRS } = library;
  const snapshot = await changeAssetFiles(library, assetId, async (writer) => {
    const asset = requireLists(db, assetId);
    const { files, versions } = asset;
    const title = name || `v${versions.length + 1}`;
    const saved = { id: randomUUID(), name: title, notes: notes ?? "", files, savedAt: new Date().toISOString() };
    await copyFiles(writer, DIRS, asset, folderOfVersion(asset, saved));
    writer.commit(() => {
      const latest = requireLists(db, assetId); // copying takes its time
      const all = JSON.stringify([...latest.versions, saved]);
      db.prepare("UPDATE models SET versions = ? WHERE id = ?").run(all, assetId);
    });
    return saved;
  });
  library.writeMetadata({ id: assetId });
  noteWork(library, [assetId], actor);
  return snapshot;
}

async function copyFiles(
  writer: AtomicImportWriter,
  DIRS: NotedFolders,
  asset: AssetPlace & { files: readonly AssetFileEntry[] },
  folder: string,
): Promise<void> {
  const sources = new Map(asset.files.map((entry) => [nameInVersion(entry), findOwnFile(DIRS, asset, entry)]));
  const copies = [...sources].filter((copy): copy is [string, string] => copy[1] !== null);
  if (copies.length === 0) return; // nothing but files that the user keeps elsewhere
  const staged = writer.stageDirectory(containedPath(DIRS.downloads, folder));
  try {
    await copyAtRest(copies, staged);
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    throw code === SOURCE_CHANGED || code === STILL_WRITTEN ? new Failure(409, message, { code }) : error;
  }
  await writer.settle();
}

/** Another program may be saving a file just now: half of it would be no version. */
async function copyAtRest(copies: readonly [name: string, path: string][], folder: string): Promise<void> {
  const paths = copies.map(([, path]) => path);
  const states = await waitForRest(paths);
  for (const [name, path] of copies) await copyFile(path, join(folder, name));
  if ((await findWritten(paths, states)) !== undefined) throw sourceChanged();
}

function requireLists(db: Database, assetId: string) {
  const lists = readLists(db, assetId);
  if (!lists) throw new Failure(404, "not found");
  return lists;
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
