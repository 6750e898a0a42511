import { isPlainRecord } from "../../common/exact-record.ts";
import { ApiError, apiClient } from "../shell/api.ts";
import { translate } from "../shell/i18n.ts";
import { showToast } from "../shell/toast.ts";
import { isProductPackFile } from "./chosen-files.ts";
import { requestProductPackTicket, runProductPackTicket } from "./desktop-tickets.ts";
import { encodeFiles } from "./file-contents.ts";
import { library } from "./library-access.ts";
import type { ImportOptions } from "./local-import.ts";

export const productPackImportLimit = 2 * 1024 ** 3;

type ProductPackOptions = Pick<ImportOptions, "collectionId" | "duplicateDecisions" | "retryOfRunId">;

interface ProductPackAnswer {
  /** The new asset, or the one that is reused. */
  id?: string;
  /** The library has this product already: nothing was imported. */
  reused?: boolean;
  model?: { name?: string };
  counts?: { images?: number; videos?: number };
  filesCount?: number;
}

/** Imports one package after another, says what became of each, and opens the first asset. */
export async function importProductPackFiles(
  files: readonly File[],
  options: ProductPackOptions,
): Promise<{ ok: number; failed: number; firstId: string | null }> {
  const result = { ok: 0, failed: 0, firstId: null as string | null };
  for (const file of files.filter(isProductPackFile)) {
    try {
      const { id } = await importProductPack(file, options);
      result.ok += 1;
      result.firstId ??= id ?? null;
    } catch (error) {
      result.failed += 1;
      showToast((error as Error).message, "error");
    }
  }
  if (result.ok > 0) await library.fetchModels();
  // The loaded list may lack it. Should it not open, it is in the library all the same.
  if (result.firstId) await library.openDetailById(result.firstId).catch(() => {});
  return result;
}

export function productPackErrorMessage(error: unknown): string {
  const { code, detail, message } = (error ?? {}) as { code?: string; detail?: unknown; message?: string };
  if (code === "CHECKSUM_MISMATCH" && isPlainRecord(detail) && detail.entryName) {
    return translate("importUi.productPackChecksumMismatch", String(detail.entryName));
  }
  if (error instanceof ApiError) return error.apiMessage;
  return message || (error ? String(error) : translate("modal.networkError"));
}

/** Throws the notice that a failure is worth. */
async function importProductPack(file: File, options: ProductPackOptions): Promise<ProductPackAnswer> {
  if (file.size > productPackImportLimit) {
    const megabytes = (file.size / 1024 ** 2).toFixed(0);
    throw new Error(translate("importUi.productPackTooLarge", file.name, megabytes));
  }
  showToast(translate("importUi.importingProductPack", file.name), 0);
  try {
    const answer = await sendProductPack(file, options);
    if (answer.reused) showToast(translate("importUi.allFilesDuplicate", 1), "info");
    else showToast(describeImported(file, answer), "success");
    return answer;
  } catch (error) {
    throw new Error(translate("importUi.productPackImportFailed", file.name, productPackErrorMessage(error)));
  }
}

async function sendProductPack(file: File, options: ProductPackOptions): Promise<ProductPackAnswer> {
  const { collectionId = null, duplicateDecisions = {}, retryOfRunId } = options;
  const ticket = await requestProductPackTicket(file, { collectionId });
  if (ticket) {
    const answer = await runProductPackTicket(ticket.ticketId, { duplicateDecisions, retryOfRunId });
    return answer as ProductPackAnswer;
  }
  const [encoded] = await encodeFiles([file]);
  const retry = retryOfRunId ? { retryOfRunId } : {};
  return apiClient.post("/api/product-pack/import", { ...encoded, collectionId, duplicateDecisions, ...retry });
}

function describeImported(file: File, { model, counts, filesCount = 0 }: ProductPackAnswer): string {
  const { images = 0, videos = 0 } = counts ?? {};
  return translate("importUi.productPackImported", model?.name || file.name, images, videos, filesCount);
}
