import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import type { Database } from "better-sqlite3";
import { ASSET_IMPORT_CONTRACT } from "../../../common/asset-contracts.ts";
import type { EventActor } from "../../../common/asset-events.ts";
import { mainEntry } from "../../../common/main-file.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { enqueueAnalysis, type SchedulePreview } from "../../assets/asset-pipeline.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { storeNewAsset } from "../../assets/unfinished-assets.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { containedPath } from "../../files/contained-path.ts";
import type { AtomicImportWriter } from "../../files/import-atomic-writer.ts";
import type { AssetImportRequest } from "./asset-import-request.ts";
import type { UploadIdentity } from "./upload-decision.ts";
import type { UploadedFile } from "./upload-files.ts";
import { safeImportFilename } from "./upload-names.ts";

export interface UploadLibrary extends ChangeServices, Pick<AssetServices, "getModelById" | "insertAsset"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  generateModelCode: GenerateModelCode;
  schedulePreview: SchedulePreview;
}

/** An asset to be made of uploaded files. */
interface UploadedAsset extends UploadIdentity {
  name: string;
  files: readonly UploadedFile[];
}

/** A file that lies ready in the writer. */
interface WrittenEntry {
  name: string;
  localName: string;
  size: number;
  description: string | null;
}

/**
 * Puts a new asset with its files into the library, and has its cover and the analyses made. A failure leaves nothing of it,
 * also one of `beforeCommit`.
 */
export async function createUploadedAsset(
  library: UploadLibrary,
  asset: UploadedAsset,
  request: AssetImportRequest,
  actor: EventActor,
  beforeCommit: () => void,
): Promise<ThinAssetRecord> {
  const id = randomUUID();
  const entries = await storeNewAsset(library, id, async (writer) => {
    const written: WrittenEntry[] = [];
    for (const file of asset.files) written.push(await writeImportEntry(library, { id, writer }, file));
    await writer.settle();
    beforeCommit();
    writer.commit(() => addRows(library, { ...asset, id, entries: written }, request, actor));
    return written;
  });
  const created = library.getModelById(id)!;
  announceAsset(library, created, entries, request, actor);
  orderCoverAndAnalysis(library, id, entries);
  return created;
}

/** The file will lie in the downloads folder itself: uploads have no folder of their own. */
async function writeImportEntry(
  { DIRS }: Pick<UploadLibrary, "DIRS">,
  { id, writer }: { id: string; writer: AtomicImportWriter },
  { filename, content, description, index }: UploadedFile,
): Promise<WrittenEntry> {
  const localName = `${id}_${index}_${randomUUID().slice(0, 8)}_${safeImportFilename(filename)}`;
  await writeFile(writer.stageFile(containedPath(DIRS.downloads, localName)), content);
  return { name: filename, localName, size: content.length, description };
}

function announceAsset(
  library: UploadLibrary,
  asset: ThinAssetRecord,
  { length: filesCount }: readonly WrittenEntry[],
  { mode }: AssetImportRequest,
  actor: EventActor,
): void {
  const { id, name, source } = asset;
  const importContract = ASSET_IMPORT_CONTRACT;
  recordAssetChange(library, {
    actor,
    id,
    before: null,
    after: asset,
    sidecarsOf: [id],
    audit: "CREATE",
    pluginAudit: { operation: "IMPORT_FILES", metadata: { contractVersion: importContract, mode, filesCount } },
    event: { type: "model.created", payload: { id, name, source, importedFiles: filesCount, importContract } },
  });
}

/** What can't be wanted now doesn't take back the asset, which is complete without. */
function orderCoverAndAnalysis(library: UploadLibrary, modelId: string, entries: readonly WrittenEntry[]): void {
  const { db, DIRS, schedulePreview, emitEvent } = library;
  const files = entries.map(({ name, localName }) => ({
    filename: name,
    filePath: containedPath(DIRS.downloads, localName),
  }));
  const mainFile = files[entries.indexOf(mainEntry(entries)!)]!;
  schedulePreview({ db, DIRS, modelId, filePath: mainFile.filePath, emitEvent });
  try {
    // Each by itself would wait for the disk, and there may be a hundred.
    db.transaction(() => {
      for (const file of files) enqueueAnalysis({ db, DIRS, modelId, ...file });
    }).immediate();
  } catch (error) {
    console.warn("[upload] The analysis could not be queued:", (error as Error).message);
  }
}

function addRows(
  { db, generateModelCode, insertAsset }: UploadLibrary,
  { id, name, entries, fileHash, sourceHash }: Omit<UploadedAsset, "files"> & { id: string; entries: WrittenEntry[] },
  { source, tags, collectionId }: AssetImportRequest,
  actor: EventActor,
): void {
  const files = entries.map(toFileEntry);
  const code = generateModelCode();
  insertAsset({ id, code, name, source, files, tags, fileHash, sourceHash, collectionId }, actor.id || actor.type);
  const describe = db.prepare("UPDATE model_files SET description = ? WHERE modelId = ? AND localName = ?");
  for (const { localName, description } of entries) if (description) describe.run(description, id, localName);
}

function toFileEntry({ name, localName, size }: WrittenEntry) {
  return { name, localName, size, url: null, downloaded: true };
}
