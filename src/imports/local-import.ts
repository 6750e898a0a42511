import { ALL_NEW_CONTENT } from "../../common/import-questions.ts";
import { apiClient } from "../shell/api.ts";
import { failureReason } from "../shell/failure-reason.ts";
import { translate } from "../shell/i18n.ts";
import { showToast } from "../shell/toast.ts";
import { withoutJunk } from "./chosen-files.ts";
import { executeLocalImport, type LocalImportOptions, prepareLocalImport } from "./desktop-tickets.ts";
import { browserLimitMessage, type EncodedFile, encodeFiles, fileToBase64 } from "./file-contents.ts";

/** What the user decided about items that look like assets of the library, by the plan's keys. */
export type DuplicateDecisions = Record<string, "reuse_existing" | "keep_both">;

export interface ImportOptions extends LocalImportOptions {
  duplicateDecisions?: DuplicateDecisions;
  /** The earlier import that this one completes. */
  retryOfRunId?: string | null;
}

export interface LocalImportResult {
  /** New assets. */
  ok: number;
  /** Files that the library has already. */
  duplicate: number;
  /** Files that stay out until the user has looked at them. */
  review: number;
  failed: number;
  ignored: number;
  ids: string[];
  /** The assets that hold the files that the library has already. */
  reusedIds: string[];
  /** Why files have failed, as far as the server says. */
  failure?: string;
  /** The desktop goes on importing; nothing else is known yet. */
  pending?: boolean;
}

interface UploadAnswer {
  imported?: number;
  duplicate?: number;
  review?: number;
  failed?: number;
  ignored?: number;
  results?: { status?: string; id?: string; dupeOfId?: string }[];
}

const nothing: LocalImportResult = { ok: 0, duplicate: 0, review: 0, failed: 0, ignored: 0, ids: [], reusedIds: [] };

/** Imports files by way of the desktop, or of a request in a browser without one. */
export async function importLocalFiles(chosen: readonly File[], options: ImportOptions): Promise<LocalImportResult> {
  const files = withoutJunk(chosen);
  const junk = chosen.length - files.length;
  const result = files.length > 0 ? await importFiles(files, options) : nothing;
  return { ...result, ignored: result.ignored + junk };
}

/** Runs what the desktop has prepared. */
export async function importByTicket(
  ticketId: string,
  { duplicateDecisions, retryOfRunId }: Pick<ImportOptions, "duplicateDecisions" | "retryOfRunId">,
): Promise<LocalImportResult> {
  const answer = await executeLocalImport(ticketId, { duplicateDecisions, retryOfRunId });
  const {
    ok = 0,
    duplicate = 0,
    review = 0,
    failed = 0,
    ignored = 0,
    importedIds = [],
    reusedIds = [],
    pending,
  } = answer;
  return { ok, duplicate, review, failed, ignored, ids: importedIds, reusedIds, pending };
}

async function importFiles(files: File[], options: ImportOptions): Promise<LocalImportResult> {
  const ticket = await prepareLocalImport(files, options);
  if (ticket) {
    // Each of them is wanted, though an asset may be called alike.
    const keepsNew: DuplicateDecisions = options.mode === "separate" ? { [ALL_NEW_CONTENT]: "keep_both" } : {};
    const duplicateDecisions = { ...keepsNew, ...options.duplicateDecisions };
    return importByTicket(ticket.ticketId, { ...options, duplicateDecisions });
  }
  const tooLarge = browserLimitMessage(files);
  if (tooLarge) return refuse(files, tooLarge);
  return options.mode === "separate" ? uploadSeparately(files, options) : uploadTogether(files, options);
}

async function uploadSeparately(files: File[], options: ImportOptions): Promise<LocalImportResult> {
  let sum = nothing;
  for (const file of files) {
    const result = await tryUpload(1, async () => {
      const encoded = { filename: file.name, data: await fileToBase64(file) };
      return upload("separate", [encoded], options);
    });
    sum = add(sum, result);
  }
  return sum;
}

async function uploadTogether(files: File[], options: ImportOptions): Promise<LocalImportResult> {
  let encoded: EncodedFile[];
  try {
    encoded = await encodeFiles(files);
  } catch {
    return refuse(files, translate("importUi.readFailedHint"));
  }
  const { name, tags } = options;
  return tryUpload(files.length, () => upload("attach", encoded, options, { name, tags }));
}

async function upload(mode: "attach" | "separate", files: EncodedFile[], options: ImportOptions, fields = {}) {
  const { collectionId = null, duplicateDecisions = {}, retryOfRunId } = options;
  return apiClient.post<UploadAnswer>("/api/assets/import", {
    mode,
    source: "local",
    ...fields,
    collectionId,
    duplicateDecisions,
    ...(retryOfRunId && { retryOfRunId }),
    files,
  });
}

async function tryUpload(fileCount: number, send: () => Promise<UploadAnswer>): Promise<LocalImportResult> {
  try {
    const { imported = 0, duplicate = 0, review = 0, failed = 0, ignored = 0, results = [] } = await send();
    const ids = results.flatMap(({ status, id }) => (status === "imported" && id ? [id] : []));
    const reusedIds = results.flatMap(({ status, dupeOfId }) => (status === "duplicate" && dupeOfId ? [dupeOfId] : []));
    return { ok: imported, duplicate, review, failed, ignored, ids, reusedIds };
  } catch (error) {
    return { ...nothing, failed: fileCount, failure: failureReason(error) };
  }
}

function refuse(files: File[], message: string): LocalImportResult {
  showToast(message, "error");
  return { ...nothing, failed: files.length };
}

function add(sum: LocalImportResult, result: LocalImportResult): LocalImportResult {
  return {
    ok: sum.ok + result.ok,
    duplicate: sum.duplicate + result.duplicate,
    review: sum.review + result.review,
    failed: sum.failed + result.failed,
    ignored: sum.ignored + result.ignored,
    ids: [...sum.ids, ...result.ids],
    reusedIds: [...sum.reusedIds, ...result.reusedIds],
    failure: sum.failure ?? result.failure,
  };
}
