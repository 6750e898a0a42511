import type { Worker } from "node:worker_threads";
import type { Database } from "better-sqlite3";
import { prepared } from "../db/prepared.ts";
import { startWorker } from "../files/built.ts";
import { untilReadable } from "../files/held-files.ts";
import type { AnalysisMessage } from "./analysis-worker.ts";
import type { AnalysisRequest } from "./file-analysis.ts";
import { type Properties, type RecognitionRecord, recognitionRecord } from "./recognition.ts";

export const TIMEOUT_MS = 60_000;

interface AnalyzedFile {
  filePath: string;
  mimeType?: string;
  assetType?: string;
}

/** What the library keeps of a file; a record with `error` when the analysis failed, null for a broken STL. */
export async function analyzeAsset(file: AnalyzedFile): Promise<Properties | null> {
  await untilReadable(file.filePath);
  const answer = await runWorker(file, "analyze");
  return "properties" in answer ? answer.properties : { error: answer.error };
}

/** The verdict on what a file is. */
export async function recognizeAsset(file: AnalyzedFile): Promise<RecognitionRecord> {
  const answer = await runWorker(file, "recognize");
  return "recognition" in answer ? answer.recognition : workerUnavailable();
}

interface StoredAnalysis extends AnalyzedFile {
  db?: Database | null;
  modelId?: string | null;
  /** Whether the file speaks for its asset. Asked when the result is there. */
  isMainFile?: () => boolean;
}

/** Analyzes a file and keeps the result, also a failure's, in its asset's row. */
export async function analyzeAndStore(file: StoredAnalysis): Promise<Properties | null> {
  const result = await analyzeAsset(file);
  const { db, modelId, isMainFile = () => true } = file;
  if (!db || !modelId) return result;
  try {
    if (!isMainFile()) return result;
    db.transaction(() => {
      storeProperties(db, modelId, result, file.mimeType);
      if (file.assetType === "3d_model" && result?.dimensions) storeMeasures(db, modelId, measuresOf(result));
    }).immediate();
  } catch {
    // The result still tells the caller how the analysis ended; the next analysis writes the row again.
  }
  return result;
}

/** The properties of a product are its own record, which no analysis of one of its files may replace. */
function storeProperties(db: Database, modelId: string, result: Properties | null, mimeType?: string): void {
  prepared(
    db,
    `
      UPDATE models
      SET properties_json = iif(assetType = 'product' OR source = 'productpack', properties_json, ?),
        mime_type = ?, version = version + 1
      WHERE id = ?
    `,
  ).run(JSON.stringify(result), mimeType || null, modelId);
}

/** The measures of a mesh as the asset's row keeps them. */
export interface Measures {
  dimensions: unknown;
  volumeCm3: unknown;
  health: { status: unknown; issues: unknown; checkedAt: string };
  triangles: unknown;
}

export function storeMeasures(db: Database, modelId: string, { dimensions, volumeCm3, health, triangles }: Measures) {
  prepared(
    db,
    `
      UPDATE models
      SET dimensions = ?, volumeCm3 = ?, health = ?, triangles = ?
      WHERE id = ?
    `,
  ).run(JSON.stringify(dimensions), volumeCm3, JSON.stringify(health), triangles, modelId);
}

function measuresOf({ dimensions, volumeCm3 = null, health = "ok", issues = [], triangles = null }: Properties) {
  const verdict = { status: health, issues, checkedAt: new Date().toISOString() };
  return { dimensions, volumeCm3, health: verdict, triangles };
}

type WorkerAnswer = AnalysisMessage | { ok: false; error: string };

/** Starting a thread takes hundreds of times as long as most analyses, so one that is done waits a while for the next. */
const KEPT_FOR_MS = 5_000;
let waitingThread: Worker | undefined;
let endOfWaiting: NodeJS.Timeout | undefined;

/** Any failure costs the thread: what a hostile file did to it touches no other. */
async function runWorker(
  { filePath, mimeType = "", assetType = "other" }: AnalyzedFile,
  mode: AnalysisRequest["mode"],
) {
  const request: AnalysisRequest = { filePath, mimeType, assetType, mode };
  let thread: Worker | undefined;
  const answer = await firstAnswer(() => {
    thread = takeThread();
    thread.postMessage(request);
    return thread;
  });
  if (answer.ok && !waitingThread) keepThread(thread!);
  else void thread?.terminate();
  return answer;
}

function takeThread(): Worker {
  clearTimeout(endOfWaiting);
  const thread = waitingThread ?? startWorker("server/formats/analysis-worker", null);
  waitingThread = undefined;
  thread.ref();
  return thread;
}

function keepThread(thread: Worker): void {
  waitingThread = thread;
  thread.unref();
  thread.once("exit", () => {
    if (waitingThread === thread) waitingThread = undefined;
  });
  endOfWaiting = setTimeout(() => {
    waitingThread = undefined;
    void thread.terminate();
  }, KEPT_FOR_MS).unref();
}

/** Whatever happens to the thread first is the answer; a thread that takes too long is ended. */
export function firstAnswer(start: () => Worker, timeoutMs = TIMEOUT_MS): Promise<WorkerAnswer> {
  return new Promise((resolve) => {
    let worker: Worker;
    try {
      worker = start();
    } catch {
      return resolve({ ok: false, error: "worker_spawn_failed" });
    }
    const timer = setTimeout(() => {
      answer({ ok: false, error: "analysis_timeout" });
      worker.terminate();
    }, timeoutMs);
    worker.on("message", answer);
    worker.on("error", (error) => answer({ ok: false, error: error.message }));
    worker.on("exit", (code) => answer({ ok: false, error: `worker_exit_${code}` }));

    function answer(first: WorkerAnswer): void {
      clearTimeout(timer);
      for (const event of ["message", "error", "exit"]) worker.removeAllListeners(event);
      worker.on("error", () => {}); // one that comes after the answer would end the server
      resolve(first);
    }
  });
}

function workerUnavailable(): RecognitionRecord {
  return recognitionRecord(null, {
    status: "unavailable",
    detectedFormat: null,
    confidence: 0,
    detectionMethod: "worker_boundary",
    parserUsed: null,
    warnings: ["recognition_unavailable"],
    fallbackReason: "worker_unavailable",
    properties: null,
  });
}
