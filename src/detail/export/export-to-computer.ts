/*
 * Leads an export from the click to the receipt. A selection or a project is first resolved under
 * the `exportBusy` flag, while the open asset skips that step; all of them meet in
 * `exportAssetsToComputer`. A lone product goes its own way from there, and other assets pass
 * through folder, options and confirmation before the run. A question that is cancelled ends in
 * null, and errors from resolving or from `askAndExport` become a failure toast.
 */
import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { Asset, Collection } from "../../shell/assets/library-records.ts";
import { isOfferedHere } from "../../shell/desktop-bridge.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import { findDetailAsset } from "../shown-asset.ts";
import { confirmExport } from "./export-confirmation.ts";
import { openExportOptions } from "./export-options.ts";
import { type ExportProgress, showExportFailure } from "./export-progress.ts";
import { countExportableFiles, type ExportScope, exportAssetRecord } from "./export-request.ts";
import {
  exportErrorMessage,
  type ResolvedExport,
  resolveCollectionExport,
  resolveSelectionExport,
} from "./export-resolution.ts";
import { desktopForExport, followExportRuns, runExport } from "./export-run.ts";
import { exportProductPackToComputer } from "./product-pack-export.ts";

let app: Pick<AppContext, "getSelectedIds" | "getCurrentModelId"> = standBy;
/** A selection or a project is being resolved or exported. */
let exportBusy = false;

export function initExportToComputer(given: typeof app): void {
  app = given;
  followExportRuns();
  byId("detail-export-btn")?.addEventListener("click", () => void exportOpenAsset());
  const batchButton = byId<HTMLButtonElement>("batch-export-btn");
  if (batchButton) batchButton.hidden = !isOfferedHere("chooseExportDirectory");
  // The button is passed along so that it is disabled while the selection is resolved and
  // exported.
  batchButton?.addEventListener("click", () => void disableDuring(batchButton, exportSelectedAssets));
}

/** Copies the files of assets to a folder that the user chooses. Answers the receipt, or null when nothing began. */
export async function exportAssetsToComputer(
  assets: readonly Asset[],
  scope: ExportScope,
  scopeLabel: string,
): Promise<ExportProgress | null> {
  // One product alone is handed over as a package; a product among other assets refuses the whole
  // export, not just itself.
  if (assets.some(({ assetType }) => assetType === "product")) {
    if (assets.length === 1) return exportProductPackToComputer(assets[0]!);
    showToast(translate("export.mixedProductPackUnsupported"), "warning", 8000);
    return null;
  }
  try {
    // The `await` matters: without it a rejection would slip past this catch.
    return await askAndExport(assets, scope, scopeLabel);
  } catch (error) {
    return reportFailure(error, 8000);
  }
}

export async function exportCollection({ id, name }: Collection): Promise<ExportProgress | null> {
  try {
    return await exportResolved(() => resolveCollectionExport(apiClient, id), "collection", name);
  } catch (error) {
    // Failures of `askAndExport` are reported further in and arrive as null, so they don't raise a
    // second toast here.
    return reportFailure(error);
  }
}

async function exportSelectedAssets(): Promise<void> {
  try {
    // The selection is read when `exportResolved` calls this, after its check for an export in
    // progress.
    const resolve = () => resolveSelectionExport(apiClient, app.getSelectedIds());
    await exportResolved(resolve, "selection", translate("export.selectionFolder"));
  } catch (error) {
    reportFailure(error, 8000);
  }
}

async function exportOpenAsset(): Promise<void> {
  const asset = findDetailAsset(app.getCurrentModelId());
  if (asset) await exportAssetsToComputer([asset], "asset", asset.name);
}

async function exportResolved(
  resolve: () => Promise<ResolvedExport>,
  scope: ExportScope,
  scopeLabel: string,
): Promise<ExportProgress | null> {
  // `desktopForExport` knows only of runs that have begun; this flag also covers the time spent
  // resolving and asking.
  if (exportBusy) {
    showToast(translate("export.alreadyRunning"), "warning");
    return null;
  }
  // Set before the first `await`, so a second click can't get in between; the `finally` releases
  // it after errors too.
  exportBusy = true;
  try {
    const { assets } = await resolve();
    return await exportAssetsToComputer(assets, scope, scopeLabel);
  } finally {
    exportBusy = false;
  }
}

async function askAndExport(
  assets: readonly Asset[],
  scope: ExportScope,
  scopeLabel: string,
): Promise<ExportProgress | null> {
  const bridge = desktopForExport();
  if (!bridge) return null;
  // Counted before the first question, so nobody picks a folder for an export without files. An
  // empty list of assets ends here as well.
  const totalFiles = countExportableFiles(assets);
  if (totalFiles === 0) {
    showToast(translate("export.noFiles"), "warning");
    return null;
  }
  const directory = await bridge.chooseExportDirectory();
  // Without a folder the options aren't asked for, and either missing answer stops the export.
  const options = directory && (await openExportOptions());
  if (!options) return null;
  const { capabilityId } = directory;
  const records = assets.map(exportAssetRecord);
  // Overwriting starts out as not confirmed; what gets sent is the request that `confirmExport`
  // gives back, not this draft.
  const draft = { scope, scopeLabel, assets: records, ...options, overwriteConfirmed: false };
  const request = await confirmExport(bridge, capabilityId, draft);
  // A null request passes straight through as the answer.
  return request && runExport(bridge, { capabilityId, request }, totalFiles);
}

/**
 * Returns null so that a catch can report and answer “nothing began” in one statement.
 */
function reportFailure(error: unknown, shownForMs?: number): null {
  showExportFailure(exportErrorMessage(error), shownForMs);
  return null;
}
