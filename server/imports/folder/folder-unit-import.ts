import { basename, parse } from "node:path";
import type { Database } from "better-sqlite3";
import { IMPORT_PLAN_CONTRACT } from "../../../common/import-contracts.ts";
import { type AssetChange, type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { addAnalysisJob, type SchedulePreview } from "../../assets/asset-pipeline.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { leadingType } from "../../assets/types/leading-type.ts";
import { folderBeginning, type StagedAsset } from "../../assets/unfinished-assets.ts";
import { openNotedWriter } from "../../assets/unfinished-notes.ts";
import type { ManagedFolders } from "../../core/managed-folders.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import { type FileState, findWritten, hasFileChanged, readFileStates } from "../../files/file-state.ts";
import { findRestless, stillWritten } from "../../files/files-at-rest.ts";
import { fingerprintLocalFile } from "../../files/local-file-identity.ts";
import type { CatalogRow } from "../import-dedup-policy.ts";
import { failureReason } from "../private-text.ts";
import type { FolderUnitResult } from "./folder-import-adapter.ts";
import type { FolderImportRequest } from "./folder-import-request.ts";
import type { FolderUnit } from "./folder-units.ts";
import { addLateFiles } from "./late-files.ts";
import { type CopySteps, copyFailed, copyUnitFiles } from "./unit-copy.ts";
import type { FolderUnitDecision } from "./unit-decision.ts";
import type { PassCheckPoint, UnitFiles } from "./unit-files.ts";
import type { DecidedUnit } from "./unit-group.ts";
import { indexUnitFiles } from "./unit-in-place.ts";

export interface FolderLibrary extends ChangeServices, Pick<AssetServices, "insertAsset"> {
  db: Database;
  DIRS: ManagedFolders;
  generateModelCode: GenerateModelCode;
  schedulePreview: SchedulePreview;
}

/** What all units of an import share. */
export interface UnitImportContext extends CopySteps {
  library: FolderLibrary;
  request: FolderImportRequest;
  /** The collection that new assets join. */
  collectionId: string | null;
  /** Comes before each file of a unit that stays where it is. */
  passCheckPoint: PassCheckPoint;
  /** Comes before what a unit asks of the storage folder's disk: a slow one would keep everybody waiting for all units. */
  giveWay: () => Promise<void>;
}

/** A unit of which it is clear what becomes of it. */
export interface PreparedUnit extends DecidedUnit {
  result: FolderUnitResult;
  /** Missing where the unit makes none, or has failed to. */
  asset?: UnitAsset;
  /** Whether its files aren't any more what they were when it was decided about. */
  hasChanged?: boolean;
  /** Whether others have meanwhile brought in an asset that seems to hold the same. */
  isOutrun?: boolean;
  /** Why it has failed. */
  failure?: Error;
}

/** A new asset that isn't in the library yet. */
export interface UnitAsset extends StagedAsset {
  id: string;
  /** By which the next units find it, once it is in the library. */
  stored: CatalogRow;
  /** Tells everybody but the sidecar, once it is in the library: nothing that fails there may make its import fail. */
  announce(): void;
}

const MAX_FOLDER_NAME_LENGTH = 30;

/** Copies the files of a unit that becomes an asset. A failure leaves nothing of the unit behind. */
export async function prepareFolderUnit(context: UnitImportContext, decidedUnit: DecidedUnit): Promise<PreparedUnit> {
  const { unit, decided, state, heldStates, planned } = decidedUnit;
  const { library, request, passCheckPoint } = context;
  await passCheckPoint();
  const isCopied = request.storageMode !== "index";
  // What is still being written isn't yet what it will be: neither its copy nor an answer about it would be true.
  const lateFile = isCopied && (await addLateFiles(library.DIRS, unit));
  if (lateFile) throw copyFailed(lateFile, stillWritten());
  const { filePaths } = unit;
  const firstFile = filePaths[0]!;
  const states = isCopied ? await readStates() : [];
  const restless = findRestless(filePaths, states);
  if (restless) throw copyFailed(restless, stillWritten());
  if (!planned) {
    const isWritten = (await findWritten(filePaths, heldStates)) !== undefined;
    const hasChanged = isWritten || (await hasFileChanged(firstFile, state));
    return { ...decidedUnit, result: describeKeptOut(unit, decided), hasChanged };
  }
  const { id } = planned;
  await context.giveWay();
  const { writer, close } = openNotedWriter(library, { assetId: id, operationId: id });
  try {
    const files = await (isCopied ? copyFiles() : indexUnitFiles(unit, passCheckPoint));
    const hasChanged = await hasFileChanged(firstFile, state);
    const fingerprint = hasChanged ? await fingerprintLocalFile(files.firstPath) : decided.fingerprint;
    await passCheckPoint();
    const { itemId, name, fileCount } = unit;
    return {
      ...decidedUnit,
      result: { itemId, status: "imported", id, name, files: fileCount },
      asset: { writer, close, ...describeAsset(context, id, unit, { ...decided, fingerprint }, files) },
      hasChanged,
    };
  } catch (error) {
    close();
    throw error;
  }

  async function readStates(): Promise<readonly (FileState | null)[]> {
    return heldStates.length > 0 ? heldStates : [state, ...(await readFileStates(filePaths.slice(1)))];
  }

  function copyFiles(): Promise<UnitFiles> {
    return copyUnitFiles(
      { id, folder: managedFolderName(id, unit), writer, dirs: library.DIRS },
      unit,
      context,
      states,
    );
  }
}

export function failedUnit(decidedUnit: DecidedUnit, error: Error): PreparedUnit {
  const { itemId, name } = decidedUnit.unit;
  const result = { itemId, status: "failed", failed: true, name, error: failureReason(error) } as const;
  return { ...decidedUnit, result, asset: undefined, failure: error };
}

function describeAsset(
  { library, request: { storageMode }, collectionId }: UnitImportContext,
  id: string,
  { name, fileCount, platformId }: FolderUnit,
  { fingerprint: fileHash, sourceHash }: FolderUnitDecision,
  { folder, entries, mainPath, isTooLargeToPreview, cover, tags, notes }: UnitFiles,
): Omit<UnitAsset, "writer" | "close"> {
  const { db, DIRS, emitEvent } = library;
  const assetType = leadingType(entries.map(({ type }) => type));
  const stored = { id, name, fileHash, sourceHash, files: JSON.stringify(entries), folder, storageMode };
  return { id, stored, addRows, announce };

  function addRows(): void {
    library.insertAsset(
      {
        id,
        code: library.generateModelCode(),
        name,
        source: "local",
        modelId: platformId,
        folder,
        cover,
        files: entries,
        tags: [...new Set(tags)],
        notes,
        fileHash,
        sourceHash,
        storageMode,
        collectionId,
        assetType,
        preview_status: isTooLargeToPreview ? "skipped_large" : "pending",
      },
      "folder-import",
    );
    addAnalysisJob({ db, modelId: id, filePath: mainPath, filename: basename(mainPath) });
  }

  function announce(): void {
    const change: AssetChange = {
      id,
      audit: "CREATE",
      after: { name, assetType, source: "folder-scan", files: fileCount },
      event: {
        type: "model.created",
        payload: { id, name, source: "local", importedFiles: fileCount, importContract: IMPORT_PLAN_CONTRACT },
      },
    };
    try {
      recordAssetChange(library, change);
    } catch (error) {
      console.warn("[Import] The new asset could not be announced:", (error as Error).message);
    }
    if (!isTooLargeToPreview) library.schedulePreview({ db, DIRS, modelId: id, filePath: mainPath, emitEvent });
  }
}

function managedFolderName(id: string, { projectName, filePaths }: FolderUnit): string {
  const name = (projectName ?? parse(filePaths[0]!).name).replace(/[^A-Za-z0-9]/g, "_");
  return folderBeginning(id) + name.slice(0, MAX_FOLDER_NAME_LENGTH);
}

/** The outcome of a unit that the library has, or that the user has to decide about. */
function describeKeptOut({ itemId, name, fileCount }: FolderUnit, decided: FolderUnitDecision): FolderUnitResult {
  const { reason, decisionKey, conflicts, existing, userDecision } = decided;
  const known = { existingId: existing?.id ?? null, existingName: existing?.name ?? null };
  if (decided.decision === "review") {
    return { itemId, status: "review", review: true, name, files: fileCount, reason, conflicts, ...known, decisionKey };
  }
  const proven = existing && !userDecision && { dupeOfId: existing.id, dupeOfName: existing.name };
  return { itemId, status: "reused", reused: true, skipped: true, name, ...known, ...proven, reason, decisionKey };
}
