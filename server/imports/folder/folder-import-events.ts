import type { EmitEvent } from "../../core/event-bus.ts";
import { BATCH_TASK_CONTRACT } from "../../tasks/batch-task.ts";
import type { FolderImportJob, FolderImportProgress, FolderImportSummary } from "./folder-import-jobs.ts";

const MAX_SILENCE_MS = 800;
const UNITS_BETWEEN_EVENTS = 20;

/** Tells listeners of a folder import, each time in the words of an import and in those of a task. */
export function createFolderImportEvents(emitEvent: EmitEvent, { jobId, taskId }: { jobId: string; taskId: number }) {
  let lastReportAt = Number.NEGATIVE_INFINITY;
  let lastDone: number | undefined;
  return { reportProgress, reportEnd, reportFailure };

  /**
   * `name` is the unit that was just finished, or that the import waits for. Small units are finished faster than anybody
   * could read.
   */
  function reportProgress(name: string, progress: FolderImportProgress): void {
    const isRound = progress.done % UNITS_BETWEEN_EVENTS === 0 && progress.done !== lastDone;
    if (!isRound && performance.now() - lastReportAt <= MAX_SILENCE_MS) return;
    lastReportAt = performance.now();
    lastDone = progress.done;
    emitEvent("import.progress", "user", "importer", { jobId, taskId, name, ...progress });
    emitEvent("job.progress", "user", "importer", toTask({ status: "running", progress }));
  }

  function reportEnd(
    { status, progress, collection }: Pick<FolderImportJob, "status" | "progress" | "collection">,
    { files, receipt, ...counts }: FolderImportSummary,
  ): void {
    const total = counts.processed;
    emitEvent("import.complete", "system", "importer", { jobId, taskId, ...counts, total, collection });
    emitEvent("job.completed", "system", "importer", toTask({ status, error: null, progress }));
    if (status === "cancelled") emitEvent("job.cancelled", "system", "importer", toTask({ status, progress }));
  }

  function reportFailure(
    error: string,
    progress: FolderImportProgress,
    { files, receipt, skipped, ...counts }: FolderImportSummary,
  ): void {
    emitEvent("import.error", "system", "importer", { jobId, taskId, error, ...counts });
    emitEvent("job.completed", "system", "importer", toTask({ status: "failed", error, progress }));
  }

  function toTask(state: Record<string, unknown>) {
    return { jobId, taskId, ...state, taskContract: BATCH_TASK_CONTRACT };
  }
}
