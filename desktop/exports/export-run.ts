import { mkdir, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { ExportPreflight, ExportReceipt } from "../../common/desktop-records.ts";
import { syncFolders } from "../../server/files/disk-sync.ts";
import type { DesktopFolders } from "../file-grants.ts";
import { type ExportSpace, isShort, overwriteUnconfirmed, publishExport } from "./export-destination.ts";
import { NOT_ENOUGH_SPACE, publicError } from "./export-failures.ts";
import { EXPORT_MANIFEST, EXPORT_MANIFEST_SCHEMA, type ExportPlan, type PlannedFile } from "./export-plan.ts";
import { EXPORT_CONTRACT, type PreparedExport, prepareExport } from "./export-preflight.ts";
import { runExportJob } from "./export-sources.ts";
import { paced } from "./paced.ts";
import type { settleOnDisk } from "./settled-export.ts";
import { withoutLeftovers } from "./unfinished-exports.ts";

export interface ExportJob {
  runId: string;
  /** The folder that the user has chosen. */
  destination: string;
  folders: DesktopFolders;
  signal: AbortSignal;
  settle: typeof settleOnDisk;
  onProgress: (record: ExportReceipt) => void;
}

/** The page lists no more. */
const MAX_FAILURES_IN_PROGRESS = 50;

const sourcesMissing = (missing: readonly unknown[]) =>
  Object.assign(new Error(`${missing.length} export source file(s) are unavailable`), {
    code: "EXPORT_PREFLIGHT_SOURCE_MISSING",
    missing,
  });
const notEnoughSpace = ({ requiredBytes, availableBytes }: ExportSpace) =>
  Object.assign(new Error(NOT_ENOUGH_SPACE), { code: "ENOSPC", requiredBytes, availableBytes });

/**
 * Copies files of the library into a new folder of the user's. They are staged in a hidden one beside it, so that the
 * export appears whole or not at all.
 */
export async function performExport(request: unknown, job: ExportJob): Promise<ExportReceipt> {
  const { runId, destination, folders, signal, settle, onProgress } = job;
  const prepared = await prepareExport(request, job);
  const { plan, preflight } = prepared;
  requireReady(preflight);
  const receipt = beginReceipt(runId, plan, preflight);
  if (preflight.skippedByConflict) return asSkipped(receipt);

  const staging = join(destination, `.plivora-export-${runId}.part`);
  const backup = join(destination, `.plivora-export-${runId}.backup`);
  const replaced = { path: join(destination, plan.scopeLabel), backup };
  const result = await withoutLeftovers(folders.data, { staging, replaced }, stageAndPublish).catch((error) => {
    if (error !== signal.reason) throw error;
    return asCancelled(receipt);
  });
  onProgress(result);
  return result;

  async function stageAndPublish(): Promise<ExportReceipt> {
    await mkdir(staging);
    onProgress(receipt);
    const exported = await copyFiles(prepared, staging, receipt, job);
    if (exported.size === 0) return { ...receipt, status: receipt.totalFiles === 0 ? "empty" : "failed" };
    const manifest = plan.includeMetadataManifest ? EXPORT_MANIFEST : null;
    if (manifest) await writeManifest(exported);
    onProgress(progressOf(receipt)); // the page says what takes so long
    await settle(staging, signal); // what it replaces is deleted afterwards
    const mayReplace = receipt.failedFiles === 0 && (await isAsConfirmed(exported));
    const published = publishExport(staging, { destination, plan, mayReplace, backup, folders });
    if (!published) return asSkipped(receipt);
    await syncFolders([destination]);
    const status = receipt.failedFiles > 0 ? "partial" : "completed";
    return { ...receipt, status, manifest, outputName: basename(published), destination: published };
  }

  async function writeManifest(exported: ReadonlySet<PlannedFile>): Promise<void> {
    const exportedAt = new Date();
    await writeFile(join(staging, EXPORT_MANIFEST), describeExport(plan, exported, exportedAt), { flag: "wx" });
    const names = [...exported].map(({ outputPath }) => outputPath);
    await runExportJob("dateExport", staging, names, exportedAt);
  }

  /** Copying takes its time, in which somebody may have put more into the folder that is to be replaced. */
  async function isAsConfirmed(exported: ReadonlySet<PlannedFile>): Promise<boolean> {
    if (!prepared.replaced) return false;
    const staged = [...exported].map(({ outputPath }) => [outputPath, join(staging, outputPath)] as const);
    const replaced = await runExportJob("listReplacedFiles", join(destination, plan.scopeLabel), staged);
    const confirmed = new Set(prepared.replaced);
    return replaced?.every((name) => confirmed.has(name)) ?? false;
  }
}

function requireReady(preflight: ExportPreflight): void {
  if (preflight.missing.length > 0) throw sourcesMissing(preflight.missing);
  if (isShort(preflight)) throw notEnoughSpace(preflight);
  if (preflight.overwriteNeedsConfirmation) throw overwriteUnconfirmed();
}

/** Copies one file after the other, and enters each in the receipt. Answers those that are exported. */
async function copyFiles(
  { plan, sources }: PreparedExport,
  staging: string,
  receipt: ExportReceipt,
  { folders, signal, onProgress }: ExportJob,
): Promise<ReadonlySet<PlannedFile>> {
  const exported = new Set<PlannedFile>();
  const tellProgress = paced((currentAsset: string, currentFile: string) =>
    onProgress({ ...progressOf(receipt), currentAsset, currentFile }),
  );
  for (const { id: assetId, name: assetName, files } of plan.assets) {
    for (const file of files) {
      const { displayName: fileName, outputPath: outputRelativePath } = file;
      try {
        await copyFile(file, (bytes) => {
          receipt.copiedBytes += bytes;
          tellProgress(assetName, fileName);
        });
        exported.add(file);
        receipt.exportedFiles++;
        receipt.items.push({ assetId, assetName, fileName, status: "exported", outputRelativePath });
      } catch (error) {
        signal.throwIfAborted();
        receipt.failedFiles++;
        receipt.items.push({ assetId, assetName, fileName, status: "failed", ...publicError(error) });
      }
      tellProgress(assetName, fileName);
    }
  }
  return exported;

  async function copyFile(file: PlannedFile, onPiece: (bytes: number) => void): Promise<void> {
    const source = sources.get(file)!;
    const target = join(staging, file.outputPath);
    let copied = 0;
    do {
      signal.throwIfAborted();
      const bytes = await runExportJob("copyNextPiece", folders.downloads, source, target, copied);
      copied += bytes;
      onPiece(bytes);
    } while (copied < source.size);
  }
}

/** The text of the export's manifest. */
function describeExport(
  { scope, scopeLabel, assets }: ExportPlan,
  exported: ReadonlySet<PlannedFile>,
  exportedAt: Date,
): string {
  const manifest = {
    schema: EXPORT_MANIFEST_SCHEMA,
    version: "1.0.0",
    generatedAt: exportedAt.toISOString(),
    scope,
    scopeLabel,
    assets: assets.map(({ files, ...asset }) => ({
      ...asset,
      files: files
        .filter((file) => exported.has(file))
        .map(({ displayName, outputPath }) => ({ name: displayName, path: outputPath })),
    })),
  };
  return JSON.stringify(manifest, null, 2);
}

function beginReceipt(runId: string, { scope, scopeLabel, assets }: ExportPlan, preflight: ExportPreflight) {
  const { outputName, totalAssets, totalFiles, totalBytes } = preflight;
  const receipt: ExportReceipt = {
    contract: EXPORT_CONTRACT,
    runId,
    status: "running",
    scope,
    scopeLabel,
    outputName,
    totalAssets,
    totalFiles,
    totalBytes,
    exportedFiles: 0,
    failedFiles: 0,
    skippedAssets: assets.filter(({ files }) => files.length === 0).length,
    copiedBytes: 0,
    destination: null,
    items: [],
    manifest: null,
  };
  return receipt;
}

function progressOf(receipt: ExportReceipt): ExportReceipt {
  return { ...receipt, items: failuresOf(receipt).slice(0, MAX_FAILURES_IN_PROGRESS) };
}

/** Nothing of what was copied has stayed. */
function asCancelled(receipt: ExportReceipt): ExportReceipt {
  return { ...receipt, status: "cancelled", exportedFiles: 0, items: failuresOf(receipt) };
}

/** Something else has the name. It may have come while the files were copied. */
function asSkipped(receipt: ExportReceipt): ExportReceipt {
  const reason = "destination_created_during_export";
  const items = receipt.items.map((item) => ({ ...item, status: "skipped" as const, reason }));
  return { ...receipt, status: "skipped", exportedFiles: 0, skippedAssets: receipt.totalAssets, items };
}

function failuresOf({ items }: ExportReceipt): ExportReceipt["items"] {
  return items.filter(({ status }) => status === "failed");
}
