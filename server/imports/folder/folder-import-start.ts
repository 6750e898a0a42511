import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import type { Request } from "express";
import { Failure } from "../../../common/failure.ts";
import { IMPORT_PLAN_CONTRACT } from "../../../common/import-contracts.ts";
import { requireSeenDisk } from "../../assets/places/storage-disk.ts";
import { BATCH_TASK_CONTRACT } from "../../tasks/batch-task.ts";
import { readLibraryCatalog } from "../library-catalog.ts";
import {
  beginImportRun,
  type CompositeImportContext,
  resolveCompositeImportContext,
  retryParentOf,
} from "../request-run.ts";
import { folderCollectionName, openRootCollection, type RootCollection } from "./folder-collection.ts";
import {
  createFolderImportPlan,
  type FolderUnitResult,
  folderImportItemKey,
  GROUPING_OF_STRATEGY,
} from "./folder-import-adapter.ts";
import { type FolderClaim, type FolderImportJob, folderImportProgress } from "./folder-import-jobs.ts";
import { type FolderImportRequest, readFolderImportRequest } from "./folder-import-request.ts";
import { type FolderImportServices, runFolderImport } from "./folder-import-run.ts";
import { addFolderImportTask } from "./folder-import-tasks.ts";
import { type FolderSurvey, type IgnoredUnit, scanImportFolder, surveyFolder } from "./folder-survey.ts";
import { detectGroupingAmbiguity, type GroupingAmbiguity } from "./grouping-ambiguity.ts";
import { reportToMixedRun, reportToOwnRun } from "./reported-run.ts";

export interface StartedFolderImport {
  jobId: string;
  taskId: string;
  contractVersion: typeof BATCH_TASK_CONTRACT;
  totalGroups: number;
  queued: true;
  collection: { id: string | null; name: string };
  planId: string;
  planVersion: typeof IMPORT_PLAN_CONTRACT;
}

type FolderImportAnswer =
  | StartedFolderImport
  | { jobId: string; alreadyRunning: true; totalGroups: number }
  /** Nothing has begun: the user is to say what the projects are. */
  | ({ ambiguityWarning: true; folderPath: string } & GroupingAmbiguity);

const folderIsBusy = () =>
  new Failure(409, "This folder is already being imported.", { code: "FOLDER_IMPORT_RUNNING" });
const sourceChanged = () =>
  new Failure(409, "Folder contents changed after mixed-import preflight.", { code: "MIXED_SOURCE_CHANGED" });

/** Looks through a folder, plans what to import, and begins. Throws what the caller is to be told. */
export async function startFolderImport(
  services: FolderImportServices,
  caller: Pick<Request, "body" | "importRetry">,
): Promise<FolderImportAnswer> {
  const composite = resolveCompositeImportContext(services.importRunStore, caller.body);
  const retryOfRunId = retryParentOf(caller);
  const request = readFolderImportRequest(services.db, { ...caller.body, retryOfRunId });
  // Before there is a run: for a watched folder, this is tried again every few seconds.
  if (request.storageMode !== "index") requireSeenDisk(services.DIRS.downloads);
  const { claim, running } = await services.folderImportJobs.claim(request.folderPath);
  // A mixed run can't wait for the job of somebody else: it would never hear what became of its own units.
  if (running && composite) throw folderIsBusy();
  if (running) return { jobId: running.jobId, alreadyRunning: true, totalGroups: running.job.total };
  try {
    const inventory = await scanImportFolder(services.DIRS, request);
    const isClear = caller.body.confirmed === true || request.groupingStrategy !== "auto";
    const ambiguity = isClear ? null : detectGroupingAmbiguity(inventory.groups);
    if (ambiguity) {
      claim.release();
      return { ambiguityWarning: true, folderPath: request.folderPath, ...ambiguity };
    }
    const readCatalog = () => readLibraryCatalog(services.db, request);
    const survey = await surveyFolder(services.DIRS, request, inventory, readCatalog);
    return begin(services, { request, survey, composite, claim, retryOfRunId });
  } catch (error) {
    claim.release();
    throw error;
  }
}

interface PlannedImport {
  request: FolderImportRequest;
  survey: FolderSurvey;
  composite: CompositeImportContext | null;
  claim: FolderClaim;
  retryOfRunId: string | null;
}

function begin(services: FolderImportServices, planned: PlannedImport): StartedFolderImport {
  const { request, survey, composite, claim } = planned;
  const { importRunStore: store } = services;
  const { units } = survey;
  const jobId = randomUUID();
  const ignored = survey.ignored.map(toIgnoredResult);
  const emptyFolder = units.length + ignored.length === 0 ? [emptyFolderResult(request.folderPath)] : [];
  const { plan, collection, taskId } = record(services, planned, jobId, [
    ...units,
    ...[...ignored, ...emptyFolder].map(toPlanItem),
  ]);
  const job: FolderImportJob = {
    status: "running",
    done: 0,
    total: units.length,
    taskId,
    contractVersion: BATCH_TASK_CONTRACT,
    planId: jobId,
    planVersion: IMPORT_PLAN_CONTRACT,
    importPlan: plan,
    progress: folderImportProgress(0, units.length),
    collection: { id: collection.id, name: collection.name },
    startedAt: Date.now(),
  };
  const cancellation = new AbortController();
  claim.begin(jobId, job, () => cancellation.abort());
  void runFolderImport(services, {
    jobId,
    taskId,
    job,
    request,
    collection,
    plan,
    units,
    results: [],
    ignored,
    emptyFolder,
    run: composite ? reportToMixedRun(store, composite, plan) : reportToOwnRun(store, jobId),
    claim,
    cancellation: cancellation.signal,
  });
  return {
    jobId,
    taskId: String(taskId),
    contractVersion: BATCH_TASK_CONTRACT,
    totalGroups: units.length,
    queued: true,
    collection: job.collection,
    planId: jobId,
    planVersion: IMPORT_PLAN_CONTRACT,
  };
}

/** Stores all that outlives the process, or nothing of it. */
function record(
  { db, importRunStore }: FolderImportServices,
  { request, survey, composite, retryOfRunId }: PlannedImport,
  jobId: string,
  items: Parameters<typeof createFolderImportPlan>[0]["items"],
) {
  const { folderPath, isIncremental, storageMode, groupingStrategy } = request;
  const write = db.transaction(() => {
    const collection: RootCollection = request.collection
      ? { ...request.collection, isNew: false }
      : openRootCollection(db, folderCollectionName(folderPath));
    const plan = createFolderImportPlan({
      planId: jobId,
      storageMode,
      grouping: GROUPING_OF_STRATEGY[groupingStrategy],
      collectionId: collection.id,
      items,
    });
    if (composite && composite.parentItems.length !== plan.items.length) throw sourceChanged();
    beginImportRun(importRunStore, plan, composite, retryOfRunId);
    const mode = isIncremental ? "incremental" : "full";
    const unitCount = survey.units.length;
    const taskId = addFolderImportTask(db, { folderPath, mode, storageMode, jobId, plan, unitCount });
    return { plan, collection, taskId };
  });
  return write.immediate();
}

function toIgnoredResult(unit: IgnoredUnit, index: number): FolderUnitResult {
  const { name, fileCount: files, reason, existingId, existingName } = unit;
  return {
    itemId: folderImportItemKey("ignored", index),
    status: "ignored",
    ignored: true,
    name,
    files,
    reason,
    unrecognized: reason === "unsupported_extension",
    existingId,
    existingName,
  };
}

/** A plan is never empty. */
function emptyFolderResult(folderPath: string): FolderUnitResult {
  return {
    itemId: folderImportItemKey("scan-root"),
    status: "ignored",
    ignored: true,
    name: basename(folderPath) || "Selected folder",
    files: 0,
    reason: "no_importable_files",
  };
}

function toPlanItem({ itemId, name, files: fileCount }: FolderUnitResult) {
  return { itemId, name, fileCount };
}
