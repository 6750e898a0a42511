import { existsSync } from "node:fs";
import type { Database } from "better-sqlite3";
import { setStatus } from "../assets/asset-pipeline.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { tryParse } from "../db/asset-record.ts";
import { analyzeAndStore } from "../formats/asset-analyzer.ts";
import { BATCH_TASK_CONTRACT, initialTaskProgress, type JobRow } from "./batch-task.ts";

/** What jobs work with. */
export interface JobServices {
  db: Database;
  emitEvent?: EmitEvent;
  /** The assistant's memory. Without it, or without a language model, distillations end with an error. */
  memorySystem?: MemorySystem;
  /** The first distillation needs the language model, not the start of the program. */
  loadCallLLM?: () => Promise<CallLLM>;
}

interface MemorySystem {
  /** Turns what the assistant did lately into preferences; answers how many it wrote. */
  distillPreferences(callLLM: CallLLM): Promise<number>;
}

type CallLLM = (
  messages: readonly { role: string; content: string }[],
  options?: { temperature?: number; maxTokens?: number },
) => Promise<string>;

interface JobEnd {
  status: "done" | "error" | "cancelled";
  error: string | null;
  /** What listeners are told instead of the error. */
  announcedError?: string | null;
  result?: unknown;
}

const ACTOR = ["system", "job-processor"] as const;
const FINAL_PROGRESS = { done: 1, total: 1, percent: 100 };

/** Runs a job from its taking to its end. A failure of the run is an end like others. */
export async function runJob(services: JobServices, job: JobRow): Promise<void> {
  startJob(services, job);
  try {
    if (job.type === "distill_memory") await distillMemory(services, job);
    else await analyzeFile(services, job);
  } catch (error) {
    endJob(services, job, { status: "error", error: (error as Error).message });
    showAnalysis(services, job, "error");
  }
}

function startJob({ db, emitEvent }: JobServices, { id }: JobRow): void {
  const progress = initialTaskProgress();
  db.prepare(`
    UPDATE job_queue
    SET status = 'running', startedAt = datetime('now'), progress = ?
    WHERE id = ?
  `).run(JSON.stringify(progress), id);
  const payload = { jobId: id, status: "running", progress, taskContract: BATCH_TASK_CONTRACT };
  emitEvent?.("job.progress", ...ACTOR, payload);
}

async function analyzeFile(services: JobServices, job: JobRow): Promise<void> {
  const { db, emitEvent } = services;
  const { modelId, filePath, mimeType = "", assetType = "other" } = readPayload(job);
  if (!filePath || !existsSync(filePath)) {
    const error = `file not found: ${filePath || "(no path in payload)"}`;
    endJob(services, job, { status: "error", error, announcedError: "file not found" });
    showAnalysis(services, job, "error");
    return;
  }
  showAnalysis(services, job, "processing");
  const result = await analyzeAndStore({ filePath, mimeType, assetType, db, modelId });
  const error = result?.error ? String(result.error) : null;
  const status = isCancelled(db, job) ? "cancelled" : error ? "error" : "done";
  endJob(services, job, { status, error, result });
  // What was found out stands in the asset's row, also when nobody wanted it any more.
  showAnalysis(services, job, error ? "error" : "done");
  if (modelId && !error) emitEvent?.("asset.analyzed", ...ACTOR, { modelId, assetType, format: result?.format });
}

async function distillMemory(services: JobServices, job: JobRow): Promise<void> {
  const { db, emitEvent, memorySystem, loadCallLLM } = services;
  if (!memorySystem || !loadCallLLM) {
    endJob(services, job, { status: "error", error: "memorySystem not available" });
    return;
  }
  const written = await memorySystem.distillPreferences(await loadCallLLM());
  const status = isCancelled(db, job) ? "cancelled" : "done";
  endJob(services, job, { status, error: job.error, announcedError: null, result: { written } });
  if (written > 0) emitEvent?.("memory.distilled", ...ACTOR, { written });
}

/** Cancelling doesn't interrupt a job; it only changes how it ends. */
function isCancelled(db: Database, { id }: JobRow): boolean {
  return Boolean(db.prepare("SELECT cancelRequested FROM job_queue WHERE id = ?").pluck().get(id));
}

export function endJob({ db, emitEvent }: JobServices, job: JobRow, end: JobEnd): void {
  const { status, error, announcedError = error, result } = end;
  db.prepare(`
    UPDATE job_queue
    SET status = ?, doneAt = datetime('now'), error = ?, result = ?, progress = ?
    WHERE id = ?
  `).run(
    status,
    error,
    result === undefined ? job.result : JSON.stringify(result),
    JSON.stringify(FINAL_PROGRESS),
    job.id,
  );
  const ended = { jobId: job.id, taskContract: BATCH_TASK_CONTRACT };
  emitEvent?.("job.progress", ...ACTOR, { ...ended, status, progress: FINAL_PROGRESS });
  emitEvent?.("job.completed", ...ACTOR, { ...ended, error: announcedError });
}

/** Shows at the asset how its analysis stands. */
export function showAnalysis({ db }: JobServices, job: JobRow, status: string): void {
  const { modelId } = readPayload(job);
  if (modelId && job.type === "analyze_asset") setStatus(db, "analysis_status", modelId, status);
}

interface AnalysisPayload {
  modelId?: string;
  filePath?: string;
  mimeType?: string;
  assetType?: string;
}

function readPayload(job: JobRow): AnalysisPayload {
  return tryParse<AnalysisPayload | null>(job.payload, null) ?? {};
}
