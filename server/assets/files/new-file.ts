import { randomUUID } from "node:crypto";
import { existsSync, statSync } from "node:fs";
import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { placeNewFile } from "../../files/asset-files.ts";
import { freeNameWithUnderscore } from "../../files/free-name.ts";
import { hashFileSHA256 } from "../../files/local-file-identity.ts";
import type { AssetServices } from "../asset-services.ts";
import { type NotedFolders, openNotedWriter } from "../unfinished-notes.ts";
import type { FileContent } from "./file-content.ts";
import { fingerprintAfter } from "./primary-file.ts";

export interface FileServices extends Pick<AssetServices, "getModelById" | "syncModelFile"> {
  db: Database;
  DIRS: NotedFolders;
}

interface NewFile {
  name: string;
  /** Where it was downloaded from: an entry of the asset that names the same address gets the file. */
  url: string | null;
  /** The name under which it is stored, unless another file has that. */
  localName: string;
  /** Whether it takes the place of a file that the asset lists already. */
  replaces: (entry: AssetFileEntry) => boolean;
  write: WriteFile;
  actorId?: string;
  /** Adds to the new row, in the same transaction. */
  describeRow?: (row: { modelId: string; localName: string }) => void;
}

/** Writes the whole file to a path. */
type WriteFile = (path: string) => void;

/** Adds a file to an asset as it is now. The file, its entry and its row appear together or not at all. */
export function addFileToAsset(services: FileServices, assetId: string, file: NewFile) {
  const { db, DIRS, getModelById, syncModelFile } = services;
  const before = getModelById(assetId);
  if (!before) throw new Error("Model not found");
  const place = placeNewFile(DIRS, before, freeLocalName(DIRS, before, file));
  let entry!: AssetFileEntry & { localName: string; size: number };
  storeWithRows(services, { assetId, path: place.path, write: file.write }, ({ size, fingerprint }) => {
    const known = file.url ? before.files.findIndex((one) => one.url === file.url) : -1;
    const stored = { downloaded: true, localName: place.localName, size };
    entry = { name: file.name, url: file.url, ...before.files[known], ...stored };
    // The asset may list the replaced file several times.
    const others = before.files.map((one) => (one.localName === place.localName ? { ...one, size } : one));
    const files = known < 0 ? [...others, entry] : others.with(known, entry);
    const fileHash = fingerprintAfter({ ...before, files }, { localName: place.localName, fingerprint });
    db.prepare("UPDATE models SET files = ?, fileHash = ? WHERE id = ?").run(JSON.stringify(files), fileHash, assetId);
    const _fid = file.url ? findRemoteRow(db, assetId, file.url) : undefined;
    syncModelFile(assetId, { ...entry, localName: place.rowLocalName, _fid }, file.actorId);
    file.describeRow?.({ modelId: assetId, localName: place.rowLocalName });
  });
  return { before, entry, path: place.path };
}

/** Puts a file of an asset in its place together with the rows that tell of it, or neither. */
export function storeWithRows(
  library: Pick<FileServices, "db" | "DIRS">,
  { assetId, path, write }: { assetId: string; path: string; write: WriteFile },
  writeRows: (stored: FileContent) => void,
): void {
  const { writer, close } = openNotedWriter(library, { assetId, operationId: randomUUID() });
  try {
    const staged = writer.stageFile(path);
    write(staged);
    const stored = { size: statSync(staged).size, fingerprint: hashFileSHA256(staged) };
    writer.commit(() => writeRows(stored));
  } finally {
    close();
  }
}

/**
 * What only bears the same name, or one that looks the same when stored, must not be replaced: neither what the asset
 * lists nor an older version of it.
 */
function freeLocalName(dirs: { downloads: string }, asset: ThinAssetRecord, { localName, replaces }: NewFile): string {
  const replaced = new Set(asset.files.filter(replaces).map((entry) => entry.localName));
  return freeNameWithUnderscore(
    localName,
    (candidate) => !replaced.has(candidate) && existsSync(placeNewFile(dirs, asset, candidate).path),
  );
}

/** The row of a file that was only known by its address so far. */
function findRemoteRow(db: Database, modelId: string, url: string): string | undefined {
  return db
    .prepare<[string, string], string>(
      "SELECT id FROM model_files WHERE modelId = ? AND url = ? AND COALESCE(localName, '') = ''",
    )
    .pluck()
    .get(modelId, url);
}
