import type { FolderImportJob } from "../../server/imports/folder/folder-import-jobs.ts";

/** What the page learns of an import. The counts are of units. */
export interface LocalImportResult {
  /** The import goes on, and nothing is known of its end. */
  pending?: true;
  ok: number;
  duplicate: number;
  review: number;
  failed: number;
  ignored: number;
  cancelled: boolean;
  /** The ids of new assets. */
  firstId: string | null;
  importedIds: string[];
  receipt: FolderImportJob["receipt"] | null;
}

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
  receipt: null,
};
