import type { LocalFileImportResult } from "../../common/desktop-records.ts";
import type { FolderImportJob } from "../../server/imports/folder/folder-import-jobs.ts";

/** What the page learns of an import, beside its job. */
export type LocalImportResult = Omit<LocalFileImportResult, "jobId" | "taskId">;

export function toLocalImportResult(job: FolderImportJob): LocalImportResult {
  const { imported = 0, reused = 0, review = 0, failed = 0, ignored = 0, files = [], receipt = null } = job;
  const importedIds = files.flatMap(({ status, id }) => (status === "imported" && id ? [id] : []));
  return {
    ok: imported,
    duplicate: reused,
    review,
    failed,
    ignored,
    cancelled: job.status === "cancelled",
    firstId: importedIds[0] ?? null,
    importedIds,
    reusedIds: files.flatMap(({ status, existingId }) => (status === "reused" && existingId ? [existingId] : [])),
    receipt,
  };
}

export const PENDING_RESULT: Readonly<LocalImportResult> = {
  pending: true,
  ok: 0,
  duplicate: 0,
  review: 0,
  failed: 0,
  ignored: 0,
  cancelled: false,
  firstId: null,
  importedIds: [],
  reusedIds: [],
  receipt: null,
};
