import { basename, extname } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import { fileToMime, fileToType } from "../../common/asset-types.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { prepared } from "../db/prepared.ts";
import { addJob } from "../tasks/job-queue.ts";
import { isMainFile, readMainPath } from "./main-file.ts";

/** Makes a cover from a file; answers the cover's file name, or nothing when the file gives none. */
export type RunPreviewPipeline = (request: {
  filePath: string;
  coversDir: string;
  modelId: string;
  db: Database;
  generateHover: boolean;
  /** Whether the file decides what the asset shows. Asked when the picture is there. */
  isMainFile: () => boolean;
}) => Promise<string | null | undefined>;

interface AssetFile {
  db: Database;
  DIRS: { downloads: string };
  modelId: string;
  filePath: string;
}

export interface PreviewRequest extends AssetFile {
  DIRS: { downloads: string; covers: string };
  emitEvent?: EmitEvent;
}

/**
 * Has a cover made in the background. A failure shows in the asset's `preview_status` only. Whoever needs many can wait
 * for each.
 */
export type SchedulePreview = (request: PreviewRequest) => unknown;

interface AnalysisRequest extends AssetFile {
  filename?: string | null;
  mimeType?: string | null;
  assetType?: string | null;
}

const VIDEO_EXTS = [".mp4", ".mov", ".avi", ".webm", ".mkv", ".m4v"];

export function createPreviewScheduler(runPreviewPipeline: RunPreviewPipeline): SchedulePreview {
  return async function schedulePreview(request) {
    await nextTurn(); // the caller's answer goes out first
    await makePreview(request);
  };

  async function makePreview(request: PreviewRequest): Promise<void> {
    const { db, DIRS, modelId, filePath, emitEvent } = request;
    try {
      const coverFile = await runPreviewPipeline({
        filePath,
        coversDir: DIRS.covers,
        modelId,
        db,
        generateHover: VIDEO_EXTS.includes(extname(filePath).toLowerCase()),
        isMainFile: () => isMainFile(request),
      });
      db.transaction(() => {
        showStatus("preview_status", request, coverFile ? "done" : "failed");
        if (coverFile) emitEvent?.("asset.preview.generated", "system", "pipeline", { modelId, coverFile });
      }).immediate();
    } catch {
      showStatus("preview_status", request, "failed");
    }
  }
}

/** Queues the analysis of a file, and answers the id of its job; null when that fails. Never throws. */
export function enqueueAnalysis(request: AnalysisRequest): number | null {
  try {
    const jobId = addAnalysisJob(request);
    showStatus("analysis_status", request, "pending");
    return jobId;
  } catch (error) {
    console.warn("[AssetPipeline] enqueueAnalysis failed:", (error as Error).message);
    return null;
  }
}

export function addAnalysisJob({ db, modelId, filePath, ...known }: Omit<AnalysisRequest, "DIRS">): number {
  const filename = known.filename || filePath || "";
  const mimeType = known.mimeType || fileToMime(basename(filename));
  const assetType = known.assetType || fileToType(basename(filename));
  return addJob(db, { type: "analyze_asset", modelId, payload: { modelId, filePath, filename, mimeType, assetType } });
}

/** Shows at an asset how it stands with its main file. What becomes of others stays with their jobs. */
export function showStatus(column: "preview_status" | "analysis_status", file: AssetFile, status: string): void {
  try {
    if (!isMainFile(file)) return;
    prepared(file.db, `UPDATE models SET ${column} = ? WHERE id = ?`).run(status, file.modelId);
  } catch {
    // The state is only shown; the preview or the job exists all the same.
  }
}

export interface PreviewServices {
  db: Database;
  DIRS: PreviewRequest["DIRS"];
  emitEvent?: EmitEvent;
  schedulePreview: SchedulePreview;
}

/**
 * Due with every change that may make another file the asset's main one, in the same transaction. What was measured of
 * the former one goes then, and the new one is analysed and pictured. The properties of a product are its own record.
 */
export function followMainFile(
  { db, DIRS, emitEvent, schedulePreview }: PreviewServices,
  modelId: string,
  former: string | null,
): void {
  const filePath = readMainPath({ db, DIRS }, modelId);
  if (filePath === former) return;
  db.prepare(`
    UPDATE models
    SET properties_json = iif(assetType = 'product' OR source = 'productpack', properties_json, '{}'),
      dimensions = NULL, volumeCm3 = NULL, health = NULL, triangles = NULL
    WHERE id = ?
  `).run(modelId);
  if (!filePath) return;
  schedulePreview({ db, DIRS, modelId, filePath, emitEvent });
  enqueueAnalysis({ db, DIRS, modelId, filePath });
}
