import { basename, join } from "node:path";
import type { ExportReceipt } from "../../common/desktop-records.ts";
import { syncFolders } from "../../server/files/disk-sync.ts";
import { renameWhenFreeSync } from "../../server/files/held-files.ts";
import type { LocalApi } from "../imports/local-api.ts";
import { safeImportTicketName } from "../imports/staging-name.ts";
import {
  type ExportSpace,
  freeNameIn,
  isShort,
  measureExportSpace,
  requireExportDestination,
} from "./export-destination.ts";
import { EXPORT_CONTRACT } from "./export-preflight.ts";
import type { ExportJob } from "./export-run.ts";
import { paced } from "./paced.ts";
import { withoutLeftovers } from "./unfinished-exports.ts";

/** As the server answers it. */
interface PackageCheck {
  ready: boolean;
  missing: unknown[];
  declaredFileCount: number;
  /** Of the files before they are packed. */
  totalBytes: number;
  suggestedFilename: string;
}

const attachmentsMissing = (missing: readonly unknown[]) =>
  Object.assign(new Error("ProductPack attachments are missing. Restore them before export."), {
    code: "PRODUCTPACK_ATTACHMENTS_MISSING",
    missing,
  });
const notEnoughSpace = ({ requiredBytes, availableBytes }: ExportSpace) =>
  Object.assign(new Error("Not enough disk space for ProductPack export."), {
    code: "ENOSPC",
    requiredBytes,
    availableBytes,
  });

/** Looks whether a product can be exported as a package to that folder. */
export async function checkProductPack(
  productId: string,
  { destination, folders }: Pick<ExportJob, "destination" | "folders">,
  { localApiJson }: Pick<LocalApi, "localApiJson">,
) {
  requireExportDestination(destination, folders);
  const check = await localApiJson<PackageCheck>("GET", `${pathOf(productId)}/export-preflight`);
  const space = await measureExportSpace(destination, check.totalBytes);
  const insufficientSpace = isShort(space);
  return {
    ...check,
    contract: EXPORT_CONTRACT,
    ready: check.ready && !insufficientSpace,
    ...space,
    insufficientSpace,
    totalFiles: 1,
  };
}

/** Has the server write a product's package, and puts it into the user's folder once it is whole. */
export async function performProductPackExport(
  productId: string,
  { runId, destination, folders, signal, settle, onProgress }: ExportJob,
  localApi: Pick<LocalApi, "localApiJson" | "localApiDownloadFile">,
): Promise<ExportReceipt> {
  const check = await checkProductPack(productId, { destination, folders }, localApi);
  if (check.missing.length > 0) throw attachmentsMissing(check.missing);
  if (check.insufficientSpace) throw notEnoughSpace(check);

  const packageName = safeImportTicketName(check.suggestedFilename, "product.productpack");
  const outputName = freeNameIn(destination, packageName);
  const staging = join(destination, `${outputName}.${runId}.part`);
  const receipt = beginReceipt(runId, outputName, check);
  const tellProgress = paced(() => onProgress({ ...receipt, currentFile: outputName }));
  const result = await withoutLeftovers(folders.data, { staging }, downloadAndPublish).catch((error) => {
    if (!signal.aborted) throw error;
    return { ...receipt, status: "cancelled" as const };
  });
  onProgress(result);
  return result;

  async function downloadAndPublish(): Promise<ExportReceipt> {
    onProgress(receipt);
    await localApi.localApiDownloadFile(`${pathOf(productId)}/export`, staging, {
      signal,
      onBytes: (bytes) => {
        receipt.copiedBytes += bytes;
        tellProgress();
      },
    });
    await settle(staging, signal);
    const name = freeNameIn(destination, packageName); // the one from before may be taken by now
    renameWhenFreeSync(staging, join(destination, name));
    await syncFolders([destination]);
    return asCompleted(receipt, productId, join(destination, name));
  }
}

/** The size of the package shows only in the end. */
function beginReceipt(runId: string, outputName: string, check: PackageCheck): ExportReceipt {
  return {
    contract: EXPORT_CONTRACT,
    runId,
    status: "running",
    scope: "asset",
    scopeLabel: outputName,
    outputName,
    totalAssets: 1,
    totalFiles: 1,
    totalBytes: 0,
    exportedFiles: 0,
    failedFiles: 0,
    skippedAssets: 0,
    copiedBytes: 0,
    destination: null,
    items: [],
    manifest: null,
    progressMode: "indeterminate-compression",
    sourceTotalFiles: check.declaredFileCount,
    sourceTotalBytes: check.totalBytes,
  };
}

function asCompleted(receipt: ExportReceipt, productId: string, destination: string): ExportReceipt {
  const name = basename(destination);
  const file = { assetId: productId, assetName: name, fileName: name, outputRelativePath: name };
  return {
    ...receipt,
    status: "completed",
    scopeLabel: name,
    outputName: name,
    totalBytes: receipt.copiedBytes,
    exportedFiles: 1,
    destination,
    items: [{ ...file, status: "exported" }],
    progressMode: "complete",
  };
}

function pathOf(productId: string): string {
  return `/api/product-pack/${encodeURIComponent(productId)}`;
}
