import { randomUUID } from "node:crypto";
import { basename, parse } from "node:path";
import type { Database } from "better-sqlite3";
import type { AssetType } from "../../../common/asset-types.ts";
import { IMPORT_PLAN_CONTRACT } from "../../../common/import-contracts.ts";
import { type AssetChange, type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { addAnalysisJob, type SchedulePreview } from "../../assets/asset-pipeline.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { leadingType } from "../../assets/types/leading-type.ts";
import { storeNewAsset } from "../../assets/unfinished-assets.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import { addLocalImportCatalogRecord, type ImportCatalog } from "../../files/import-dedup-policy.ts";
import type { FolderUnitResult } from "./folder-import-adapter.ts";
import type { FolderImportRequest } from "./folder-import-request.ts";
import type { FolderUnit } from "./folder-units.ts";
import { type CopySteps, copyUnitFiles } from "./unit-copy.ts";
import { decideFolderUnit, type FolderUnitDecision } from "./unit-decision.ts";
import type { UnitFileEntry, UnitFiles } from "./unit-files.ts";
import { indexUnitFiles } from "./unit-in-place.ts";

export interface FolderLibrary extends ChangeServices, Pick<AssetServices, "insertAsset"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  generateModelCode: GenerateModelCode;
  schedulePreview: SchedulePreview;
}

/** What all units of an import share. */
export interface UnitImportContext extends CopySteps {
  library: FolderLibrary;
  request: FolderImportRequest;
  /** Gets every new asset, so that the next units are compared with it. */
  catalog: ImportCatalog;
  /** The collection that new assets join. */
  collectionId: string | null;
}

const MAX_FOLDER_NAME_LENGTH = 30;

/** Makes an asset of a unit, unless the library seems to have it. A failure leaves nothing of the unit behind. */
export async function importFolderUnit(context: UnitImportContext, unit: FolderUnit): Promise<FolderUnitResult> {
  const { library, request, catalog, passCheckPoint } = context;
  await passCheckPoint();
  const decided = await decideFolderUnit({ dirs: library.DIRS, catalog }, request, unit);
  await passCheckPoint(); // comparing large files takes its time
  if (decided.decision !== "create") return describeKeptOut(unit, decided);
  const id = randomUUID();
  const files = request.storageMode === "index" ? await addInPlace() : await addCopy();
  announceAsset(context, id, unit, decided, files);
  const { itemId, name, fileCount } = unit;
  return { itemId, status: "imported", id, name, files: fileCount };

  async function addInPlace(): Promise<UnitFiles> {
    const found = await indexUnitFiles(unit, passCheckPoint);
    await passCheckPoint();
    library.db.transaction(() => addRows(found)).immediate();
    return found;
  }

  function addCopy(): Promise<UnitFiles> {
    const folder = managedFolderName(id, unit);
    return storeNewAsset(library, id, async (writer) => {
      const copied = await copyUnitFiles({ id, folder, writer, dirs: library.DIRS }, unit, context);
      await passCheckPoint();
      writer.commit(() => addRows(copied));
      return copied;
    });
  }

  function addRows({ mainPath: filePath, isTooLargeToPreview, ...found }: UnitFiles): void {
    library.insertAsset(
      {
        id,
        code: library.generateModelCode(),
        name: unit.name,
        source: "local",
        modelId: unit.platformId,
        folder: found.folder,
        cover: found.cover,
        files: found.entries,
        tags: [...new Set(found.tags)],
        notes: found.notes,
        fileHash: decided.fingerprint,
        sourceHash: decided.sourceHash,
        storageMode: request.storageMode,
        collectionId: context.collectionId,
        assetType: assetTypeOf(found.entries),
        preview_status: isTooLargeToPreview ? "skipped_large" : "pending",
      },
      "folder-import",
    );
    addAnalysisJob({ db: library.db, modelId: id, filePath, filename: basename(filePath) });
  }
}

function managedFolderName(id: string, { projectName, filePaths }: FolderUnit): string {
  const name = (projectName ?? parse(filePaths[0]!).name).replace(/[^A-Za-z0-9]/g, "_");
  return `local_${id.slice(0, 8)}_${name.slice(0, MAX_FOLDER_NAME_LENGTH)}`;
}

function assetTypeOf(entries: readonly UnitFileEntry[]): AssetType {
  return leadingType(entries.map(({ type }) => type));
}

/** The outcome of a unit that the library has, or that the user has to decide about. */
function describeKeptOut({ itemId, name }: FolderUnit, decided: FolderUnitDecision): FolderUnitResult {
  const { reason, decisionKey, conflicts, existing, userDecision } = decided;
  const known = { existingId: existing?.id ?? null, existingName: existing?.name ?? null };
  if (decided.decision === "review") {
    return { itemId, status: "review", review: true, name, reason, conflicts, ...known, decisionKey };
  }
  const proven = existing && !userDecision && { dupeOfId: existing.id, dupeOfName: existing.name };
  return { itemId, status: "reused", reused: true, skipped: true, name, ...known, ...proven, reason, decisionKey };
}

/** The asset is in the library now: nothing that fails here may make its import fail. */
function announceAsset(
  { library, request, catalog }: UnitImportContext,
  id: string,
  { name, fileCount }: FolderUnit,
  { fingerprint, sourceHash }: FolderUnitDecision,
  { folder, entries, mainPath, isTooLargeToPreview }: UnitFiles,
): void {
  const { db, DIRS, emitEvent, schedulePreview } = library;
  const change: AssetChange = {
    id,
    sidecarsOf: [id],
    audit: "CREATE",
    after: { name, assetType: assetTypeOf(entries), source: "folder-scan", files: fileCount },
    event: {
      type: "model.created",
      payload: { id, name, source: "local", importedFiles: fileCount, importContract: IMPORT_PLAN_CONTRACT },
    },
  };
  try {
    // Together: each row by itself would wait for the disk, and there may be thousands of units.
    db.transaction(() => recordAssetChange(library, change)).immediate();
  } catch (error) {
    console.warn("[Import] The new asset could not be announced:", (error as Error).message);
  }
  if (!isTooLargeToPreview) schedulePreview({ db, DIRS, modelId: id, filePath: mainPath, emitEvent });
  const { storageMode } = request;
  const files = JSON.stringify(entries);
  addLocalImportCatalogRecord(catalog, { id, name, fileHash: fingerprint, sourceHash, files, folder, storageMode });
}
