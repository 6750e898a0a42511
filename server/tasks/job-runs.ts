import { existsSync } from "node:fs";
import type { Database } from "better-sqlite3";
import type { EmitEvent } from "../core/event-bus.ts";
import { tryParse } from "../db/asset-record.ts";
import { prepared } from "../db/prepared.ts";
import { isReallyWithin } from "../files/contained-path.ts";
import { BATCH_TASK_CONTRACT, initialTaskProgress, type JobRow, WHOLE_PROGRESS } from "./batch-task.ts";
import { endJob, isJobCancelRequested, type JobEnd } from "./job-queue.ts";

/** What jobs work with. */
export interface JobServices {
  db: Database;
  emitEvent?: EmitEvent;
  /** Plug-ins and agents may have files analysed that lie in these. */
  managedFolders: readonly string[];
  /** Where the file of an asset lies by now: jobs outlast a move of the library. */
  locateFile: (file: { modelId: string; filePath: string }) => string;
  /** Finds out what there is to know of a file, and keeps it with its asset. An `error` in the answer is a failure. */
  analyzeFile: (file: AnalyzedFile) => Promise<{ error?: unknown; format?: unknown } | null>;
  /** Shows at the asset how the analysis of one of its files stands. Never throws. */
  setAnalysisStatus: (file: { modelId: string; filePath: string }, status: string) => void;
  /** The assistant's memory. Without it, or without a language model, distillations end with an error. */
  memorySystem?: MemorySystem;
  /** The first distillation needs the language model, not the start of the program. */
  loadCallLLM?: () => Promise<CallLLM>;
}

interface MemorySystem {
  /** Turns what the assistant did lately into preferences; answers how many it wrote. */
  distillPreferences(callLLM: CallLLM): Promise<number>;
}

interface AnalyzedFile {
  filePath: string;
  mimeType: string;
  assetType: string;
  modelId?: string;
}

export type CallLLM = (
  messages: readonly { role: string; content: string }[],
  options?: { temperature?: number; maxTokens?: number },
) => Promise<string>;

interface AnnouncedEnd extends Omit<JobEnd, "progress"> {
  /** What listeners are told instead of the error. */
  announcedError?: string | null;
}

const ACTOR = ["system", "job-processor"] as const;

/** The jobs that the server runs itself, by their type. */
const RUNS: Record<string, (services: JobServices, job: JobRow) => Promise<void>> = {
  analyze_asset: runAnalysis,
  distill_memory: distillMemory,
};
export const OWN_JOB_TYPES = Object.keys(RUNS);

/**
 * Runs a job from its taking to its end. A failure of the run is an end like others. Cancelling doesn't interrupt a job;
 * it only changes how it ends.
 */
export async function runJob(services: JobServices, job: JobRow): Promise<void> {
  startJob(services, job);
  try {
    await RUNS[job.type]!(services, job);
  } catch (error) {
    finishJob(services, job, { status: "error", error: (error as Error).message });
    showAnalysis(services, job, "error");
  }
}

function startJob(services: JobServices, job: JobRow): void {
  const { db, emitEvent } = services;
  const progress = initialTaskProgress();
  const start = prepared(
    db,
    `
      UPDATE job_queue
      SET status = 'running', startedAt = datetime('now'), progress = ?
      WHERE id = ?
    `,
  );
  together(db, () => {
    start.run(JSON.stringify(progress), job.id);
    const payload = { jobId: job.id, status: "running", progress, taskContract: BATCH_TASK_CONTRACT };
    emitEvent?.("job.progress", ...ACTOR, payload);
    showAnalysis(services, job, "processing");
  });
}

/** There may be thousands of jobs, each over in a moment: its rows by themselves would take longer. */
function together(db: Database, write: () => void): void {
  db.transaction(write).immediate();
}

async function runAnalysis(services: JobServices, job: JobRow): Promise<void> {
  const { db, emitEvent, analyzeFile, managedFolders } = services;
  const { modelId, filePath, mimeType = "", assetType = "other" } = readPayload(services, job);
  if (!filePath || !existsSync(filePath) || !mayRead(job, filePath, managedFolders)) {
    const error = `file not found: ${filePath || "(no path in payload)"}`;
    finishJob(services, job, { status: "error", error, announcedError: "file not found" });
    showAnalysis(services, job, "error");
    return;
  }
  const result = await analyzeFile({ filePath, mimeType, assetType, modelId });
  const error = result?.error ? String(result.error) : null;
  const status = isJobCancelRequested(db, job.id) ? "cancelled" : error ? "error" : "done";
  together(db, () => {
    finishJob(services, job, { status, error, result });
    // What was found out stands in the asset's row, also when nobody wanted it any more.
    showAnalysis(services, job, error ? "error" : "done");
    if (modelId && !error) emitEvent?.("asset.analyzed", ...ACTOR, { modelId, assetType, format: result?.format });
  });
}

/** Whoever adds a job can read its result: nobody but the user learns that way what else lies on the disk. */
function mayRead({ actor_type }: JobRow, filePath: string, managedFolders: readonly string[]): boolean {
  if (!actor_type || actor_type === "user" || actor_type === "desktop") return true;
  return managedFolders.some((folder) => isReallyWithin(folder, filePath));
}

async function distillMemory(services: JobServices, job: JobRow): Promise<void> {
  const { db, emitEvent, memorySystem, loadCallLLM } = services;
  if (!memorySystem || !loadCallLLM) {
    finishJob(services, job, { status: "error", error: "memorySystem not available" });
    return;
  }
  const written = await memorySystem.distillPreferences(await loadCallLLM());
  const status = isJobCancelRequested(db, job.id) ? "cancelled" : "done";
  finishJob(services, job, { status, error: job.error, announcedError: null, result: { written } });
  if (written > 0) emitEvent?.("memory.distilled", ...ACTOR, { written });
}

/** Ends a job and tells everybody. */
export function finishJob({ db, emitEvent }: JobServices, { id }: JobRow, end: AnnouncedEnd): void {
  const { status, error, announcedError = error, result } = end;
  endJob(db, id, { status, error, result });
  const ended = { jobId: id, taskContract: BATCH_TASK_CONTRACT };
  emitEvent?.("job.progress", ...ACTOR, { ...ended, status, progress: WHOLE_PROGRESS });
  emitEvent?.("job.completed", ...ACTOR, { ...ended, error: announcedError });
}

/** Shows at the asset how its analysis stands. */
export function showAnalysis(services: JobServices, job: JobRow, status: string): void {
  const { modelId, filePath = "" } = readPayload(services, job);
  if (modelId && job.type === "analyze_asset") services.setAnalysisStatus({ modelId, filePath }, status);
}

function readPayload({ locateFile }: JobServices, job: JobRow): Partial<AnalyzedFile> {
  const payload = tryParse<Partial<AnalyzedFile> | null>(job.payload, null) ?? {};
  const { modelId, filePath } = payload;
  if (typeof modelId !== "string" || typeof filePath !== "string") return payload;
  return { ...payload, filePath: locateFile({ modelId, filePath }) };
}
