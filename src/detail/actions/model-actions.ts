import { describeFinding } from "../../library/model-findings.ts";
import { runAgentTool } from "../../shell/agent-tool.ts";
import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { Asset, Dimensions } from "../../shell/assets/library-records.ts";
import { delay } from "../../shell/delay.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId } from "../../shell/element.ts";
import { subscribeEvents } from "../../shell/events/sse-bus.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import { fileExtension, isLocalFile } from "../asset-files.ts";
import { bindVersionButtons } from "../files/file-list-versions.ts";
import { type AnalysisResult, renderAnalysisPanel } from "../info/analysis-panel.ts";
import { detailApp, findDetailAsset, updateAssetRecord } from "../shown-asset.ts";
import { openSlicerPopup } from "../slicer/slicer-popup.ts";
import { initAssetKits } from "./asset-kits.ts";

type ActionsApp = Pick<
  AppContext,
  "getModels" | "getCtxTargetId" | "getSelectedIds" | "fetchModels" | "renderLibrary" | "openDetail" | "hideCtxMenu"
>;

const MODEL_NAME = /\.(stl|3mf|obj)$/i;
/** Until then a model has been read, drawn and taken as a cover. */
const COVER_MS = 2500;
/** Stands until the next notice. */
const LASTING = 0;

let app: ActionsApp = standBy;

export function initModelActions(given: ActionsApp): void {
  app = given;
  initAssetKits(given);
  bindVersionButtons();
  byId("analyze-btn")?.addEventListener("click", () => void analyzeCurrentModel());
}

function openSlicerForCtx(): void {
  app.hideCtxMenu();
  const asset = findModel(app.getCtxTargetId());
  if (asset) openSlicerPopup(asset);
}

/** Opens one model after another, so that the viewer takes its picture, and counts those that have a cover then. */
async function runBulkCoverGen(): Promise<void> {
  const candidates = app
    .getModels()
    .filter(({ cover, files = [] }) => !cover && files.some(({ localName }) => MODEL_NAME.test(localName ?? "")));
  if (candidates.length === 0) {
    showToast(translate("modelActions.allCoversExist"), "success");
    return;
  }
  for (const [index, { id }] of candidates.entries()) {
    await pageIsVisible();
    showToast(`${index + 1}/${candidates.length}`, "info", LASTING);
    await delay(0);
    app.openDetail(id);
    await delay(COVER_MS);
    await app.fetchModels();
  }
  app.renderLibrary();
  const withCover = candidates.filter(({ id }) => findModel(id)?.cover).length;
  showToast(translate("modelActions.coverGenComplete", withCover), "success");
}

async function runBulkAnalyze(): Promise<void> {
  showToast(translate("modelActions.analyzingBtn"), "info", LASTING);
  try {
    const { analyzed = 0 } = await apiClient.post<{ analyzed?: number }>("/api/models/analyze-all", {});
    await app.fetchModels();
    app.renderLibrary();
    showToast(translate("modelActions.doneFilesCount", analyzed), "success");
  } catch (error) {
    showToast(translate("modelActions.failedPrefix") + errorMessage(error), "error");
  }
}

/** Measures the asset whose menu was opened last. */
export async function analyzeCtxModel(): Promise<void> {
  app.hideCtxMenu();
  const id = app.getCtxTargetId();
  if (id) await analyze(id, ({ x, y, z }, health) => `${x}×${y}×${z}mm · ${health?.status ?? ""}`);
}

async function analyzeCurrentModel(): Promise<void> {
  const asset = findDetailAsset(detailApp.getCurrentModelId());
  const button = byId<HTMLButtonElement>("analyze-btn");
  if (!asset || !button) return;
  button.replaceChildren(icon("hourglass"));
  await disableDuring(button, () =>
    canMeasureAtOnce(asset)
      ? analyze(asset.id, () => translate("modelActions.analysisComplete"))
      : queueAnalysis(asset.id),
  );
  button.replaceChildren(icon("ruler"));
}

/** The server measures STL files while it is asked. Everything else waits its turn in the queue. */
function canMeasureAtOnce({ assetType, files = [] }: Asset): boolean {
  return (
    (assetType || "3d_model") === "3d_model" && files.some((file) => isLocalFile(file) && fileExtension(file) === "stl")
  );
}

async function queueAnalysis(assetId: string): Promise<void> {
  const answer = await runAgentTool<{ jobId: number }>("asset.analyze", { assetId, force: true });
  if (answer.outcome !== "done") {
    const isFailed = answer.outcome === "failed";
    const prefix = isFailed ? "modelActions.analysisFailedPrefix" : "modelActions.analysisErrorPrefix";
    showToast(translate(prefix) + answer.reason, "error");
    return;
  }
  showToast(translate("modelActions.addedToAnalysisQueue"), "success");
  showWhenEnded(answer.result.jobId);
  await app.fetchModels();
  app.renderLibrary();
}

function showWhenEnded(jobId: number): void {
  const stop = subscribeEvents(({ type, payload }) => {
    if (type !== "job.completed" || payload.jobId !== jobId) return;
    stop();
    void app.fetchModels();
  });
}

async function analyze(
  id: string,
  describe: (size: Dimensions, health: AnalysisResult["health"]) => string,
): Promise<void> {
  try {
    const result = await apiClient.post<AnalysisResult>(`/api/models/analyze/${encodeURIComponent(id)}`, {});
    const { valid, msg, error, dimensions, volumeCm3, triangles, health } = result;
    if (!valid) {
      const reason = describeFinding(msg || error || translate("modelActions.unknownError"));
      showToast(translate("modelActions.analysisFailedPrefix") + reason, "error");
      return;
    }
    // Of an STL file that is written as text, the server only counts the triangles.
    showToast(dimensions ? describe(dimensions, health) : translate("modelActions.analysisComplete"), "success");
    const asset = findDetailAsset(id);
    if (asset && dimensions) updateAssetRecord(asset, { dimensions, volumeCm3, triangles, health });
    await app.fetchModels();
    app.renderLibrary();
    if (detailApp.getCurrentModelId() === id) renderAnalysisPanel(result);
  } catch (error) {
    showToast(translate("modelActions.analysisErrorPrefix") + errorMessage(error), "error");
  }
}

function findModel(id: string | null): Asset | undefined {
  return app.getModels().find((asset) => asset.id === id);
}

/** A hidden page draws nothing, and so could take no picture. */
async function pageIsVisible(): Promise<void> {
  while (document.hidden) {
    await new Promise((done) => document.addEventListener("visibilitychange", done, { once: true }));
  }
}

declare global {
  interface Window {
    openSlicerForCtx?: typeof openSlicerForCtx;
    runBulkCoverGen?: typeof runBulkCoverGen;
    runBulkAnalyze?: typeof runBulkAnalyze;
    analyzeCtxModel?: typeof analyzeCtxModel;
  }
}
Object.assign(window, { openSlicerForCtx, runBulkCoverGen, runBulkAnalyze, analyzeCtxModel });
