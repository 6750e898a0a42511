import { randomUUID } from "node:crypto";
import type { Request } from "express";
import type { EventActor } from "../../../common/asset-events.ts";
import type { ImportReceipt, ImportRunStatus } from "../../../common/import-contracts.ts";
import { oneAtATime } from "../../../common/one-at-a-time.ts";
import { noteWork } from "../../assets/asset-change.ts";
import { bringInOnce, type CheckNewcomers } from "../../assets/newcomers.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import type { PluginDirectory } from "../../plugins/plugin-directory.ts";
import type { ImportRunStore } from "../import-run-store.ts";
import { getPluginManifest } from "../plugin-entitlement.ts";
import {
  type BegunImport,
  beginImportRun,
  controllingRun,
  passCheckPoint,
  persistImportReceipt,
  resolveCompositeImportContext,
  retryParentOf,
} from "../request-run.ts";
import { findTargetCollection } from "../target-collection.ts";
import {
  type AssetImportResult,
  assetImportItemKey,
  createAssetImportPlan,
  createAssetImportReceipt,
} from "./asset-import-records.ts";
import { type AssetImportRequest, normalizeAssetImportRequest } from "./asset-import-request.ts";
import { decideBundle, identify, type UploadDecision, uploadBufferDecision } from "./upload-decision.ts";
import { readUploadedFiles, type UploadedFile } from "./upload-files.ts";
import { modelNameFromFile } from "./upload-names.ts";
import { createUploadedAsset, type UploadLibrary } from "./uploaded-asset.ts";

type Library = UploadLibrary & { importRunStore: ImportRunStore; plugins: PluginDirectory };

/** An upload whose run has begun. */
export interface Upload extends BegunImport {
  request: AssetImportRequest;
  actor: EventActor;
}

interface UploadAnswer {
  status: number;
  body: { error?: string; results: AssetImportResult[]; model?: ThinAssetRecord; [count: string]: unknown };
  receiptStatus?: ImportRunStatus;
}

const PLUGIN_PERMISSIONS = ["models:write", "files:write"];

const uploadInTurn = oneAtATime();

/** Between a look at the library and the new asset no other upload may add the same file, and no import of a folder. */
function inTurn<Result>({ db }: Library, work: (checkNewcomers: CheckNewcomers) => Promise<Result>): Promise<Result> {
  return uploadInTurn(() => bringInOnce(db, work));
}

/** Checks an upload as far as its bytes don't matter, and starts its run. What fails here leaves nothing behind. */
export function beginUpload(
  library: Library,
  { body, importRetry }: Pick<Request, "body" | "importRetry">,
  actor: EventActor,
): Upload {
  const composite = resolveCompositeImportContext(library.importRunStore, body);
  const request = normalizeAssetImportRequest(body);
  if (request.collectionId) findTargetCollection(library.db, request.collectionId);
  if (actor.type === "plugin") getPluginManifest(library, actor.id, PLUGIN_PERMISSIONS);
  const plan = createAssetImportPlan(request, actor, randomUUID());
  beginImportRun(library.importRunStore, plan, composite, retryParentOf({ body, importRetry }));
  return { request, plan, actor, composite };
}

/** Imports the files, and answers what became of each together with the receipt, which the run keeps too. */
export async function runUpload(
  library: Library,
  upload: Upload,
): Promise<{ status: number; body: UploadAnswer["body"] & { receipt: ImportReceipt } }> {
  const { plan, composite } = upload;
  const { status, body, receiptStatus } = await importFiles(library, upload);
  const receipt = createAssetImportReceipt(plan, body.results, {
    status: receiptStatus ?? (status < 400 ? "completed" : "failed"),
    error: body.error,
  });
  persistImportReceipt(library.importRunStore, plan, receipt, composite);
  return { status, body: { ...body, receipt } };
}

async function importFiles(library: Library, upload: Upload): Promise<UploadAnswer> {
  const { importRunStore } = library;
  const { request } = upload;
  const results = listIgnored(request);
  const runId = controllingRun(upload);
  await importRunStore.waitWhilePaused(runId);
  if (importRunStore.isCancelRequested(runId)) {
    return { status: 409, body: { error: "Import cancelled", results }, receiptStatus: "cancelled" };
  }
  let files: UploadedFile[];
  try {
    files = readUploadedFiles(request);
  } catch (error) {
    return { status: 400, body: { error: (error as Error).message, results } };
  }
  return request.mode === "attach" ? importAsBundle(library, upload, files) : importSeparately(library, upload, files);
}

async function importSeparately(
  library: Library,
  upload: Upload,
  files: readonly UploadedFile[],
): Promise<UploadAnswer> {
  const results: AssetImportResult[] = [];
  for (const file of files) results.push(await importAlone(library, upload, file));
  return { status: 200, body: summarize(upload.request, results) };
}

/** One file that fails doesn't keep the others out. */
async function importAlone(library: Library, upload: Upload, file: UploadedFile): Promise<AssetImportResult> {
  const { request, actor } = upload;
  const { itemId, filename } = file;
  try {
    await passCheckPoint(library, upload);
    return await inTurn(library, async (checkNewcomers) => {
      const decided = await uploadBufferDecision(library, file, new Map());
      const keptOut = keepOut(request, file, decided);
      if (keptOut) return keptOut;
      const asset = { name: nameAsset(request, file), files: [file], ...identify([decided]) };
      const { id, name, assetType } = await createUploadedAsset(library, asset, request, actor, () =>
        checkNewcomers([decided.fileHash]),
      );
      return { status: "imported", itemId, id, name, assetType };
    });
  } catch (error) {
    return { status: "failed", itemId, name: filename, error: (error as Error).message };
  }
}

/** All files that the library doesn't hold yet become one asset, or none of them does. */
async function importAsBundle(library: Library, upload: Upload, files: readonly UploadedFile[]): Promise<UploadAnswer> {
  const { request, actor } = upload;
  try {
    await passCheckPoint(library, upload);
    return await inTurn(library, async (checkNewcomers) => {
      const decisions = await decideBundle(library, files);
      const outcomes = files.map((file, index) => keepOut(request, file, decisions[index]!));
      const isNew = (_: unknown, index: number) => outcomes[index] === null;
      const keptOut = outcomes.filter((outcome) => outcome !== null);
      // The run tells only of the new asset. Who undoes the import of the others has to know that these are counted on.
      const reused = new Set(keptOut.flatMap(({ dupeOfId }) => dupeOfId ?? []));
      noteWork(library, [...reused], actor);
      const newFiles = files.filter(isNew);
      if (newFiles.length === 0) return { status: 200, body: summarize(request, keptOut) };
      library.importRunStore.throwIfCancelRequested(controllingRun(upload));
      const newContent = decisions.filter(isNew);
      const asset = { name: nameAsset(request, files[0]!), files: newFiles, ...identify(newContent) };
      const model = await createUploadedAsset(library, asset, request, actor, () =>
        checkNewcomers(newContent.map(({ fileHash }) => fileHash)),
      );
      const { id, name, assetType } = model;
      const itemId = assetImportItemKey("attach", 0);
      const imported = { status: "imported", itemId, id, name, assetType, files: newFiles.length };
      return { status: 200, body: { ...summarize(request, [imported, ...keptOut]), model } };
    });
  } catch (error) {
    const body = { ...summarize(request, []), failed: files.length, error: (error as Error).message };
    return { status: 502, body };
  }
}

function nameAsset({ name }: AssetImportRequest, { filename }: UploadedFile): string {
  return name || modelNameFromFile(filename);
}

/** What to report of a file that stays out; null for a new one, and for one that the user wants beside what is there. */
function keepOut(
  { duplicateDecisions }: AssetImportRequest,
  { itemId, filename: name }: UploadedFile,
  { decision, reason, existingId, existingName }: UploadDecision,
): AssetImportResult | null {
  if (decision === "create" || duplicateDecisions[itemId] === "keep_both") return null;
  return decision === "reused"
    ? { status: "duplicate", itemId, duplicate: true, name, dupeOfId: existingId, dupeOfName: existingName }
    : { status: "review", itemId, review: true, name, existingId, existingName, reason };
}

/** The outcome of an upload that came to its end: how many of each kind, and the ignored files before the others. */
function summarize(request: AssetImportRequest, results: readonly AssetImportResult[]) {
  const { contractVersion, mode, ignoredFiles } = request;
  const count = (status: string) => results.filter((result) => result.status === status).length;
  return {
    contractVersion,
    mode,
    imported: count("imported"),
    duplicate: count("duplicate"),
    review: count("review"),
    failed: count("failed"),
    ignored: ignoredFiles.length,
    results: [...listIgnored(request), ...results],
  };
}

function listIgnored({ mode, ignoredFiles }: AssetImportRequest): AssetImportResult[] {
  return ignoredFiles.map(({ filename, reason }, index) => ({
    itemId: assetImportItemKey(mode, index, "ignored"),
    status: "ignored",
    reason,
    name: filename,
  }));
}
