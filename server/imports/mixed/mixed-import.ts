import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { isPlainRecord, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { IMPORT_RUN_CONTRACT } from "../../../common/import-contracts.ts";
import type { EmitEvent } from "../../core/event-bus.ts";
import type { ManagedFolders } from "../../core/managed-folders.ts";
import { changeWithSpareRoom } from "../../db/spare-room.ts";
import { readFolderImportRequest } from "../folder/folder-import-request.ts";
import { previewFolderImport } from "../folder/folder-scan-preview.ts";
import type { StoredImportRun } from "../import-run-record.ts";
import { type ImportRunStore, isFinished } from "../import-run-store.ts";
import { findTargetCollection } from "../target-collection.ts";
import {
  createMixedImportPlan,
  createMixedImportReceipt,
  type MixedItem,
  type MixedSourceKind,
  mixedImportSourceRef,
} from "./mixed-import-adapter.ts";

export interface MixedImportServices {
  db: Database;
  DIRS: ManagedFolders;
  emitEvent: EmitEvent;
  importRunStore: ImportRunStore;
}

/** One file or folder, which the page then imports as a part of the run. */
interface MixedSource {
  kind: MixedSourceKind;
  /** Its place among the files, or among the folders, of the request. */
  index: number;
  sourceRef: string;
  /** The number of units in a folder. */
  items?: number;
}

const MAX_FILES = 100;
const MAX_FOLDERS = 50;
const MAX_NAME_LENGTH = 240;
const MAX_MESSAGE_LENGTH = 240;

const PATH = /(?:[a-z]:[\\/]|\\\\|\/(?:users|home|private|tmp|var)\/)\S*/gi;

const sourcesMissing = () => new Failure(400, "Mixed import requires at least one file and one folder.");
const tooManySources = () =>
  new Failure(400, `A mixed import takes at most ${MAX_FILES} files and ${MAX_FOLDERS} folders.`);
const runMissing = () => new Failure(404, "Mixed import run not found.");
const runFinished = () => new Failure(409, "Mixed import run is already finished.");
const nothingPending = () => new Failure(409, "Mixed import source has no pending items.");
const stillPending = (items: StoredImportRun["items"]) =>
  new Failure(409, "Mixed import still has pending items.", {
    code: "MIXED_IMPORT_PENDING",
    pending: items.map(({ itemId, name }) => ({ itemId, name })),
  });

/**
 * Plans the import of files and folders together as one run. The page then imports one source after the other, each in
 * its own way, and they all report to this run.
 */
export async function startMixedImport(services: MixedImportServices, body: UnknownRecord, actor?: EventActor) {
  const { db, emitEvent, importRunStore } = services;
  const files = Array.isArray(body.files) ? body.files : [];
  const folderPaths = listTexts(body.folderPaths);
  if (files.length === 0 || folderPaths.length === 0) throw sourcesMissing();
  if (files.length > MAX_FILES || folderPaths.length > MAX_FOLDERS) throw tooManySources();
  const collectionId = textOf(body.collectionId) || null;
  if (collectionId) findTargetCollection(db, collectionId);
  try {
    const items = files.map(planFile);
    const sources: MixedSource[] = items.map(({ kind, sourceIndex }) => describeSource(kind, sourceIndex));
    for (const [index, folderPath] of folderPaths.entries()) {
      const units = await planFolder(services, { folderPath, collectionId }, index);
      items.push(...units);
      sources.push({ ...describeSource("folder", index), items: units.length });
    }
    const runId = randomUUID();
    const plan = createMixedImportPlan({ planId: runId, actor, collectionId, items });
    importRunStore.begin(plan);
    const total = plan.items.length;
    emitEvent("import.started", plan.actor, null, { runId, entrypoint: plan.entrypoint, total });
    return { runId, contractVersion: IMPORT_RUN_CONTRACT, planVersion: plan.contractVersion, total, sources };
  } catch (error) {
    throw startFailure(error, { statusCode: 400, code: "MIXED_IMPORT_START_FAILED" });
  }
}

/** Ends a run whose sources have all reported, or that was cancelled. An ended one is answered as it is. */
export function finishMixedImport({ emitEvent, importRunStore }: MixedImportServices, runId: string): StoredImportRun {
  const run = importRunStore.get(runId);
  if (!run) throw runMissing();
  if (isFinished(run.status)) return run;
  const { plan, items, actor, cancelRequested: cancelled } = run;
  const pending = items.filter(({ status }) => status === "pending");
  if (pending.length > 0 && !cancelled) throw stillPending(pending);
  const receipt = createMixedImportReceipt(
    plan,
    items.filter(({ status }) => status !== "pending"),
    {
      runId,
      status: cancelled ? "cancelled" : "completed",
      cancelled,
      cancelReason: cancelled ? "user_requested" : null,
    },
  );
  // A pause that came after the last source has nothing left to hold back.
  if (importRunStore.isPaused(runId)) importRunStore.resume(runId);
  const finished = importRunStore.finish(runId, receipt)!;
  const { status, total, processed, remaining } = finished;
  const event = cancelled ? "import.cancelled" : "import.complete";
  emitEvent(event, actor, null, { runId, status, total, processed, remaining });
  return finished;
}

/** Notes that the page could not import a source: what is still open of it has failed. */
export function failMixedSource(
  { db, importRunStore }: MixedImportServices,
  runId: string,
  { sourceRef, error }: UnknownRecord,
): StoredImportRun {
  const run = importRunStore.get(runId);
  if (!run) throw runMissing();
  if (isFinished(run.status)) throw runFinished();
  const pending = run.items.filter((item) => item.sourceRef === sourceRef && item.status === "pending");
  if (pending.length === 0) throw nothingPending();
  const message = (textOf(error) || "Import source failed.").replace(PATH, "[redacted]").slice(0, MAX_MESSAGE_LENGTH);
  const outcomes = pending.map(({ itemId }) => ({ itemId, status: "failed", error: message }));
  changeWithSpareRoom(db.name, () => importRunStore.recordItems(runId, outcomes)); // else a full disk keeps the run open
  return importRunStore.get(runId)!;
}

function planFile(file: unknown, index: number): MixedItem {
  const { name, kind } = isPlainRecord(file) ? file : {};
  const isPack = kind === "productpack" || /\.productpack$/i.test(textOf(name));
  return {
    kind: isPack ? "productpack" : "file",
    sourceIndex: index,
    itemIndex: 0,
    name: safeName(name) || `File ${index + 1}`,
    sourceKind: isPack ? "productpack" : "local",
    fileCount: 1,
  };
}

/** The units that the folder's own import will find, in the same order. */
async function planFolder(services: MixedImportServices, request: UnknownRecord, index: number): Promise<MixedItem[]> {
  try {
    const { preflight } = await previewFolderImport(services, readFolderImportRequest(services.db, request), undefined);
    return preflight.items.map(({ displayName, sourceKind, fileCount }, itemIndex) => ({
      kind: "folder",
      sourceIndex: index,
      itemIndex,
      name: safeName(displayName) || `Folder item ${itemIndex + 1}`,
      sourceKind,
      fileCount,
    }));
  } catch (error) {
    throw startFailure(error, { statusCode: 500, code: "MIXED_PREFLIGHT_FAILED" });
  }
}

/** Whatever keeps a run from starting is told with its own status and code, as far as it has them. */
function startFailure(error: unknown, fallback: { statusCode: number; code: string }): Failure {
  const { statusCode } = error instanceof Failure ? error : fallback;
  const { message, code = fallback.code } = error as NodeJS.ErrnoException;
  return new Failure(statusCode, message, { code });
}

function describeSource(kind: MixedSourceKind, index: number): MixedSource {
  return { kind, index, sourceRef: mixedImportSourceRef(kind, index) };
}

/** Empty when nothing is left of the name. */
function safeName(name: unknown): string {
  return (
    textOf(name)
      // biome-ignore lint/suspicious/noControlCharactersInRegex: they belong in no name
      .replace(/[\u0000-\u001f<>:"/\\|?*]/g, "_")
      .trim()
      .slice(0, MAX_NAME_LENGTH)
  );
}

function listTexts(values: unknown): string[] {
  return Array.isArray(values) ? values.map(textOf).filter((text) => text !== "") : [];
}

function textOf(value: unknown): string {
  return String(value ?? "").trim();
}
