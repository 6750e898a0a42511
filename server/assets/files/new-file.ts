import { statSync } from "node:fs";
import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { Failure } from "../../../common/failure.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { placeNewFile } from "../../files/asset-files.ts";
import { freeNameWithUnderscore } from "../../files/free-name.ts";
import { type AtomicImportWriter, isPathTaken } from "../../files/import-atomic-writer.ts";
import { hashFileSHA256 } from "../../files/local-file-identity.ts";
import type { AssetServices } from "../asset-services.ts";
import { changeAssetFiles } from "../unfinished-assets.ts";
import type { NotedFolders } from "../unfinished-notes.ts";
import type { FileContent } from "./file-content.ts";
import { listWithoutLaterVersions } from "./file-rows.ts";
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
type WriteFile = (path: string) => void | Promise<void>;

/** Adds a file to an asset. The file, its entry and its row appear together or not at all. */
export function addFileToAsset(services: FileServices, assetId: string, file: NewFile) {
  return changeAssetFiles(services, assetId, async (writer) => {
    const { DIRS } = services;
    const asset = findAsset(services, assetId);
    const place = placeNewFile(DIRS, asset, freeLocalName(DIRS, asset, file));
    const { path } = place;
    const added = await storeWithRows(writer, { path, write: file.write }, (content) =>
      addRows(services, assetId, file, { ...place, ...content }),
    );
    return { ...added, path };
  });
}

/** The asset as it is now: it may have changed while the file was written. */
function addRows(
  services: FileServices,
  assetId: string,
  file: NewFile,
  { size, fingerprint, ...place }: FileContent & { localName: string; rowLocalName: string },
) {
  const { db, syncModelFile } = services;
  const before = findAsset(services, assetId);
  const former = file.url ? listWithoutLaterVersions(db, before).find((one) => one.url === file.url) : undefined;
  const stored = { downloaded: true, localName: place.localName, size };
  const entry = { name: file.name, url: file.url, ...former, ...stored };
  // The asset may list the replaced file several times.
  const others = before.files.map((one) => (one.localName === place.localName ? { ...one, size } : one));
  const files = former ? others.with(before.files.indexOf(former), entry) : [...others, entry];
  const fileHash = fingerprintAfter({ ...before, files }, { localName: place.localName, fingerprint });
  db.prepare("UPDATE models SET files = ?, fileHash = ? WHERE id = ?").run(JSON.stringify(files), fileHash, assetId);
  const _fid = file.url ? findRemoteRow(db, assetId, file.url) : undefined;
  syncModelFile(assetId, { ...entry, localName: place.rowLocalName, _fid }, file.actorId);
  file.describeRow?.({ modelId: assetId, localName: place.rowLocalName });
  return { before, entry };
}

/** Puts a file of an asset in its place together with the rows that tell of it, or neither. Answers what these answer. */
export async function storeWithRows<Result>(
  writer: AtomicImportWriter,
  { path, write }: { path: string; write: WriteFile },
  writeRows: (stored: FileContent) => Result,
): Promise<Result> {
  const staged = writer.stageFile(path);
  await write(staged);
  const stored = { size: statSync(staged).size, fingerprint: hashFileSHA256(staged) };
  await writer.settle();
  let result!: Result;
  writer.commit(() => {
    result = writeRows(stored);
  });
  return result;
}

/** Throws for an asset that is gone. */
export function findAsset({ getModelById }: Pick<FileServices, "getModelById">, assetId: string): ThinAssetRecord {
  const asset = getModelById(assetId);
  if (!asset) throw new Failure(404, "Model not found");
  return asset;
}

/**
 * What only bears the same name, or one that looks the same when stored, must not be replaced: neither what the asset
 * lists nor an older version of it.
 */
function freeLocalName(dirs: { downloads: string }, asset: ThinAssetRecord, { localName, replaces }: NewFile): string {
  const replaced = new Set(asset.files.filter(replaces).map((entry) => entry.localName));
  return freeNameWithUnderscore(
    localName,
    (candidate) => !replaced.has(candidate) && isPathTaken(placeNewFile(dirs, asset, candidate).path),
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
