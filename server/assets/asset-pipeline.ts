import { basename, extname } from "node:path";
import type { Database } from "better-sqlite3";
import { fileToMime, fileToType } from "../../common/asset-types.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { addJob } from "../tasks/job-queue.ts";

/** Makes a cover from a file; answers the cover's file name, or nothing when the file gives none. */
export type RunPreviewPipeline = (request: {
  filePath: string;
  coversDir: string;
  modelId: string;
  db: Database;
  generateHover: boolean;
}) => Promise<string | null | undefined>;

export interface PreviewRequest {
  db: Database;
  DIRS: { covers: string };
  modelId: string;
  filePath: string;
  emitEvent?: EmitEvent;
}

/** Has a cover made in the background. A failure shows in the asset's `preview_status` only. */
export type SchedulePreview = (request: PreviewRequest) => void;

interface AnalysisRequest {
  db: Database;
  modelId: string;
  filePath: string;
  filename?: string | null;
  mimeType?: string | null;
  assetType?: string | null;
}

const VIDEO_EXTS = [".mp4", ".mov", ".avi", ".webm", ".mkv", ".m4v"];

export function createPreviewScheduler(runPreviewPipeline: RunPreviewPipeline): SchedulePreview {
  return function schedulePreview(request) {
    // The caller's answer goes out first.
    setImmediate(() => makePreview(request));
  };

  async function makePreview({ db, DIRS, modelId, filePath, emitEvent }: PreviewRequest): Promise<void> {
    try {
      const generateHover = VIDEO_EXTS.includes(extname(filePath).toLowerCase());
      const coverFile = await runPreviewPipeline({ filePath, coversDir: DIRS.covers, modelId, db, generateHover });
      setStatus(db, "preview_status", modelId, coverFile ? "done" : "failed");
      if (coverFile) emitEvent?.("asset.preview.generated", "system", "pipeline", { modelId, coverFile });
    } catch {
      setStatus(db, "preview_status", modelId, "failed");
    }
  }
}

/** Queues the analysis of a file, and answers the id of its job; null when that fails. Never throws. */
export function enqueueAnalysis(request: AnalysisRequest): number | null {
  try {
    const jobId = addAnalysisJob(request);
    setStatus(request.db, "analysis_status", request.modelId, "pending");
    return jobId;
  } catch (error) {
    console.warn("[AssetPipeline] enqueueAnalysis failed:", (error as Error).message);
    return null;
  }
}

export function addAnalysisJob({ db, modelId, filePath, ...known }: AnalysisRequest): number {
  const filename = known.filename || filePath || "";
  const mimeType = known.mimeType || fileToMime(basename(filename));
  const assetType = known.assetType || fileToType(basename(filename));
  return addJob(db, { type: "analyze_asset", modelId, payload: { modelId, filePath, filename, mimeType, assetType } });
}

export function setStatus(
  db: Database,
  column: "preview_status" | "analysis_status",
  modelId: string,
  status: string,
): void {
  try {
    db.prepare(`UPDATE models SET ${column} = ? WHERE id = ?`).run(status, modelId);
  } catch {
    // The state is only shown; the preview or the job exists all the same.
  }
}
