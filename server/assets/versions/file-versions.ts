import { writeFile } from "node:fs/promises";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { extToFileType } from "../../../common/asset-types.ts";
import { Failure } from "../../../common/failure.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import type { ModelFileRow } from "../../db/mirror-rows.ts";
import { placeNewFile } from "../../files/asset-files.ts";
import { freeNameWithUnderscore } from "../../files/free-name.ts";
import { type AtomicImportWriter, isPathTaken } from "../../files/import-atomic-writer.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { followMainFile, type PreviewServices } from "../asset-pipeline.ts";
import { createEntryMatcher, findFileRow, listFileRows } from "../files/file-rows.ts";
import { type FileServices, findAsset, storeWithRows } from "../files/new-file.ts";
import { fingerprintAfter } from "../files/primary-file.ts";
import { storedName } from "../files/stored-name.ts";
import { readMainPath } from "../main-file.ts";
import { changeAssetFiles } from "../unfinished-assets.ts";

interface NewVersion {
  content: Buffer;
  /** The name of the old version unless it is given. */
  filename?: string;
  note?: string;
}

type Library = ChangeServices & PreviewServices & Pick<FileServices, "getModelById">;

/** The versions of a file, the oldest first. */
export function listVersions(db: Database, assetId: string, fileId: string): ModelFileRow[] {
  return db
    .prepare<object, ModelFileRow>(`
      SELECT * FROM model_files
      WHERE modelId = @assetId AND @fileId IN (id, versionOf)
      ORDER BY versionNum
    `)
    .all({ assetId, fileId });
}

/** Stores a new version beside the older ones, and makes it the one that the asset lists. */
export async function addFileVersion(
  library: Library,
  original: ModelFileRow,
  version: NewVersion,
  actor?: EventActor,
) {
  const { modelId } = original;
  const versionNote = version.note || null;
  const size = version.content.length;
  const { id, versionNum, localName } = await changeAssetFiles(library, modelId, (writer) =>
    storeVersion(library, writer, original, version, actor),
  );
  const former = versionNum - 1;
  recordAssetChange(library, {
    actor,
    resource: "model_files",
    id,
    before: { versionNum: former },
    after: { versionNum, versionNote },
    sidecarsOf: [modelId],
    workedOn: [modelId],
    audit: "FILE_VERSION",
    pluginAudit: {
      operation: "CREATE_FILE_VERSION",
      before: { modelId, versionNum: former },
      after: { modelId, versionNum, versionNote },
      metadata: { size, localName },
    },
    event: { type: "model.file_versioned", payload: { modelId, fileId: id, versionNum } },
  });
  return { id, versionNum, size, localName };
}

async function storeVersion(
  library: Library,
  writer: AtomicImportWriter,
  { id: originalId, versionOf, modelId, name: originalName }: ModelFileRow,
  { content, filename, note }: NewVersion,
  actor?: EventActor,
) {
  const { db, DIRS } = library;
  const asset = findAsset(library, modelId);
  const familyId = versionOf ?? originalId;
  requireFile(db, modelId, familyId);
  const versionNum = Math.max(...listVersions(db, modelId, familyId).map((row) => row.versionNum ?? 1)) + 1;
  const name = filename || originalName;
  const place = placeNewFile(DIRS, asset, freeLocalName(DIRS, asset, storedName(`${modelId}_v${versionNum}`, name)));
  const write = (stagedPath: string) => writeFile(stagedPath, content);
  const id = await storeWithRows(writer, { path: place.path, write }, ({ size, fingerprint }) => {
    const latest = findAsset(library, modelId); // it may have changed while the file was written
    requireFile(db, modelId, familyId);
    const formerMain = readMainPath(library, modelId);
    listNewVersion(db, latest, familyId, { localName: place.localName, size, fingerprint });
    makeNoneCurrent(db, modelId, familyId);
    const versionId = addVersionRow(db, {
      modelId,
      name,
      localName: place.rowLocalName,
      fileType: extToFileType(name),
      size,
      versionOf: familyId,
      versionNum,
      versionNote: note || null,
      createdBy: actor?.id ?? "user",
      addedAt: new Date().toISOString(),
    });
    followMainFile(library, modelId, formerMain);
    return versionId;
  });
  return { id, versionNum, localName: place.rowLocalName };
}

/** The file may have been deleted since the version was sent. */
function requireFile(db: Database, assetId: string, fileId: string): void {
  if (!findFileRow(db, assetId, fileId)) throw new Failure(404, "Original file not found");
}

/** Makes a version the current one of a file. The asset's file list goes on naming the newest upload. */
export function restoreFileVersion(library: Library, fileId: string, version: ModelFileRow, actor?: EventActor): void {
  const { db } = library;
  const { id, modelId, versionNum } = version;
  db.transaction(() => {
    makeNoneCurrent(db, modelId, fileId);
    db.prepare("UPDATE model_files SET isCurrentVer = 1 WHERE id = ?").run(id);
    db.prepare("UPDATE models SET version = version + 1 WHERE id = ?").run(modelId);
  }).immediate();
  recordAssetChange(library, {
    actor,
    resource: "model_files",
    id,
    after: { versionNum },
    sidecarsOf: [modelId],
    workedOn: [modelId],
    audit: "FILE_RESTORE",
    pluginAudit: { operation: "RESTORE_FILE_VERSION", after: { modelId, versionNum } },
    event: { type: "model.file_restored", payload: { modelId, versionNum } },
  });
}

/** Takes the mark of the current version off all versions of a file. */
export function makeNoneCurrent(db: Database, assetId: string, fileId: string): void {
  db.prepare("UPDATE model_files SET isCurrentVer = 0 WHERE modelId = @assetId AND @fileId IN (id, versionOf)").run({
    assetId,
    fileId,
  });
}

/** Somebody may have kept the file of a version that was taken out of the library. */
function freeLocalName(dirs: { downloads: string }, asset: ThinAssetRecord, localName: string): string {
  return freeNameWithUnderscore(localName, (candidate) => isPathTaken(placeNewFile(dirs, asset, candidate).path));
}

/** Points the entry that names any version of the file to the new one. */
function listNewVersion(
  db: Database,
  asset: ThinAssetRecord,
  familyId: string,
  { localName, size, fingerprint }: { localName: string; size: number; fingerprint: string | null },
): void {
  const findRowOf = createEntryMatcher(asset, listFileRows(db, asset.id));
  const isOfFamily = (entry: AssetFileEntry) => {
    const row = findRowOf(entry);
    return row !== undefined && [row.id, row.versionOf].includes(familyId);
  };
  const changed = { localName, size, downloaded: true };
  const files = asset.files.map((entry) => (isOfFamily(entry) ? { ...entry, ...changed } : entry));
  const fileHash = fingerprintAfter({ ...asset, files }, { localName, fingerprint });
  db.prepare(`
    UPDATE models
    SET files = ?, fileHash = ?, totalSizeBytes = COALESCE(totalSizeBytes, 0) + ?, version = version + 1
    WHERE id = ?
  `).run(JSON.stringify(files), fileHash, size, asset.id);
}

type VersionValues = Omit<ModelFileRow, "id" | "url" | "downloaded" | "isCurrentVer" | "description">;

function addVersionRow(db: Database, values: VersionValues): string {
  return db
    .prepare<VersionValues, string>(`
      INSERT INTO model_files (
        modelId, name, localName, fileType, size, downloaded, versionOf, versionNum, versionNote, isCurrentVer,
        createdBy, addedAt
      ) VALUES (
        @modelId, @name, @localName, @fileType, @size, 1, @versionOf, @versionNum, @versionNote, 1, @createdBy, @addedAt
      )
      RETURNING id
    `)
    .pluck()
    .get(values)!;
}
