import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { Failure } from "../../../common/failure.ts";
import { type AssetVersionSnapshot, type ModelRow, parseArr } from "../../db/asset-record.ts";
import { createTurnTaking } from "../../db/turn-taking.ts";
import { type AssetPlace, findOwnFile, placeNewFile } from "../../files/asset-files.ts";
import { createFileCopier, SOURCE_CHANGED } from "../../files/file-copy.ts";
import { findWritten } from "../../files/file-state.ts";
import { STILL_WRITTEN, waitForRest } from "../../files/files-at-rest.ts";
import type { AtomicImportWriter } from "../../files/import-atomic-writer.ts";
import { type ChangeServices, noteWork } from "../asset-change.ts";
import { changeAssetFiles } from "../unfinished-assets.ts";
import type { NotedFolders } from "../unfinished-notes.ts";
import { folderOfVersion, nameInVersion } from "./kept-files.ts";

type Library = Pick<ChangeServices, "auditLog" | "writeMetadata"> & { db: Database; DIRS: NotedFolders };

interface Lists extends AssetPlace {
  files: readonly AssetFileEntry[];
}

const copyFile = createFileCopier();

const filesInWork = () =>
  new Failure(409, "Another program is still writing to the files. Save the version when it has finished.", {
    code: STILL_WRITTEN,
  });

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
  const snapshot = await storeSnapshot(library, assetId, { name, notes }).catch((error: NodeJS.ErrnoException) => {
    throw error.code === SOURCE_CHANGED || error.code === STILL_WRITTEN ? filesInWork() : error;
  });
  library.writeMetadata({ id: assetId });
  noteWork(library, [assetId], actor);
  return snapshot;
}

async function storeSnapshot(
  library: Library,
  assetId: string,
  { name, notes }: { name?: string; notes?: string },
): Promise<AssetVersionSnapshot> {
  const { db, DIRS } = library;
  // It may take a minute, in which others should be able to change the asset.
  await waitForRest((await listOwnFiles(DIRS, requireLists(db, assetId))).map(({ path }) => path));
  return changeAssetFiles(library, assetId, async (writer) => {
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
}

/** Another program may be saving a file just now: half of it would be no version. */
async function copyFiles(writer: AtomicImportWriter, DIRS: NotedFolders, asset: Lists, folder: string): Promise<void> {
  const files = await listOwnFiles(DIRS, asset);
  if (files.length === 0) return; // nothing but files that the user keeps elsewhere
  const paths = files.map(({ path }) => path);
  const states = await waitForRest(paths);
  const staged = writer.stageDirectory(placeNewFile(DIRS, {}, folder).path);
  for (const { path, name } of files) await copyFile(path, join(staged, name));
  if ((await findWritten(paths, states)) !== undefined) throw filesInWork();
  await writer.settle();
}

/** Where the asset's own files lie, each with its name in a version. Others have their turn: a slow disk takes its time. */
async function listOwnFiles(DIRS: NotedFolders, asset: Lists): Promise<{ name: string; path: string }[]> {
  const giveWay = createTurnTaking();
  const pathOf = new Map<string, string | null>();
  for (const entry of asset.files) {
    await giveWay();
    pathOf.set(nameInVersion(entry), findOwnFile(DIRS, asset, entry));
  }
  return [...pathOf].flatMap(([name, path]) => (path === null ? [] : { name, path }));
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
