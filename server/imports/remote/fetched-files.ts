import { statSync } from "node:fs";
import { dirname } from "node:path";
import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { followMainFile, type PreviewServices } from "../../assets/asset-pipeline.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { createEntryMatcher, listFileRows } from "../../assets/files/file-rows.ts";
import { fingerprintAfter } from "../../assets/files/primary-file.ts";
import { readMainPath } from "../../assets/main-file.ts";
import { changeAssetFiles } from "../../assets/unfinished-assets.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { placeNewFile } from "../../files/asset-files.ts";
import { renameWhenFreeSync } from "../../files/held-files.ts";
import { hashFileSHA256 } from "../../files/local-file-identity.ts";
import { availableRemoteFilename, safeRemoteFilename } from "./remote-names.ts";

export type AttachLibrary = PreviewServices & Pick<AssetServices, "getModelById" | "syncModelFile">;

/** A file that has arrived whole, at a temporary path of the downloads folder. */
export interface FetchedFile {
  path: string;
  /** What its source calls it. */
  filename: string;
  /** All that its entry says but for its place and size. */
  described: AssetFileEntry;
  /** The entry of the asset that stands for an earlier state of the same file. */
  previous?: AssetFileEntry;
}

type StoredEntry = AssetFileEntry & { localName: string; size: number };

const changedMeanwhile = () => new Error("The model changed during this download. Retry the missing files.");

/**
 * Adds files to an asset, all of them or none. `before` is the asset as it was when they were asked for: what has changed
 * since about its files keeps them out. Only now their places are chosen, since others may have added files meanwhile.
 */
export function attachFetchedFiles(
  library: AttachLibrary,
  before: ThinAssetRecord,
  files: readonly FetchedFile[],
  createdBy: string,
): Promise<StoredEntry[]> {
  const { DIRS, getModelById } = library;
  return changeAssetFiles(library, before.id, async (writer) => {
    const asset = findUnchanged();
    const takenNames = new Set(asset.files.map(({ localName }) => localName?.toLowerCase() ?? ""));
    const stored = files.map((file, index) => {
      const place = placeNewFile(DIRS, asset, chooseName(file, takenNames, `file_${index + 1}.bin`));
      const staged = writer.stageFile(place.path);
      renameWhenFreeSync(file.path, staged);
      const entry = { ...file.described, localName: place.localName, size: statSync(staged).size, downloaded: true };
      return { ...place, entry, previous: file.previous, fingerprint: hashFileSHA256(staged) };
    });
    await writer.settle();
    writer.commit(() => writeRows(library, findUnchanged(), stored, createdBy));
    return stored.map(({ entry }) => entry);
  });

  /** The asset as it is now, with the same files: those that `previous` names. */
  function findUnchanged(): ThinAssetRecord {
    const now = getModelById(before.id);
    if (!now || now.deleted !== before.deleted || !hasSameFiles(now, before)) throw changedMeanwhile();
    return { ...now, files: before.files };
  }

  function chooseName({ filename, previous }: FetchedFile, takenNames: Set<string>, fallback: string): string {
    if (previous?.localName) return previous.localName;
    return availableRemoteFilename(dirname(placeNewFile(DIRS, before, "-").path), filename, takenNames, fallback);
  }
}

/** Whether a new state of the file may take the place of this one. */
export function isReplaceable({ localName, downloaded }: AssetFileEntry): boolean {
  if (!localName) return true;
  return Boolean(downloaded) && localName === safeRemoteFilename(localName) && !/^\.{1,2}$/.test(localName);
}

interface StoredFile {
  entry: StoredEntry;
  rowLocalName: string;
  previous: AssetFileEntry | undefined;
  fingerprint: string | null;
}

function writeRows(library: AttachLibrary, asset: ThinAssetRecord, stored: readonly StoredFile[], createdBy: string) {
  const { db, syncModelFile } = library;
  const { id } = asset;
  const formerMain = readMainPath(library, id);
  const findRow = createEntryMatcher(asset, listFileRows(db, id));
  const files = [...asset.files];
  let { fileHash } = asset;
  for (const { entry, previous, fingerprint } of stored) {
    const known = previous ? asset.files.indexOf(previous) : -1;
    if (known < 0) files.push(entry);
    else files[known] = entry;
    fileHash = fingerprintAfter({ fileHash, files }, { localName: entry.localName, fingerprint });
  }
  db.prepare("UPDATE models SET files = ?, fileHash = ? WHERE id = ?").run(JSON.stringify(files), fileHash, id);
  for (const { entry, rowLocalName, previous } of stored) {
    const row = previous && findRow(previous);
    if (row) renameRow(db, row.id, entry.name);
    syncModelFile(id, { ...entry, localName: rowLocalName, _fid: row?.id }, createdBy);
  }
  followMainFile(library, id, formerMain);
}

/** Its source may call a file by another name than before. */
function renameRow(db: Database, rowId: string, name: string): void {
  db.prepare("UPDATE model_files SET name = ? WHERE id = ?").run(name, rowId);
}

/** An analysis or a new cover changes the asset, too, and disturbs nobody. */
function hasSameFiles(one: ThinAssetRecord, other: ThinAssetRecord): boolean {
  return one.folder === other.folder && JSON.stringify(one.files) === JSON.stringify(other.files);
}
