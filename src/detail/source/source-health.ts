import { apiClient } from "../../shell/api.ts";
import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { disableForNow } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import { detailApp, updateAssetRecord } from "../shown-asset.ts";
import { hideRelinkCandidates, relinkSource, resetRelink } from "./source-relink.ts";

interface SourceHealth {
  status?: string;
  expectedFiles?: number;
  availableFiles?: number;
  missingFiles?: number;
  changedFiles?: number;
}

const INVALID = "invalid_reference";

let redrawLibrary: AppContext["renderLibrary"] = () => {};

export function bindSourceHealth({ renderLibrary }: Pick<AppContext, "renderLibrary">): void {
  redrawLibrary = renderLibrary;
}

/** The card of an asset that has just been opened. */
export function renderSourceHealth(asset: Asset): void {
  resetRelink();
  void checkSourceHealth(asset);
}

/** Asks whether the files of an asset that was indexed in place are still there, and says so above the tabs. */
export async function checkSourceHealth(asset: Asset, reportsFailure = false): Promise<void> {
  const card = byId("source-health-card");
  const check = byId<HTMLButtonElement>("source-health-check-btn");
  const relink = byId<HTMLButtonElement>("source-relink-btn");
  if (!card || !check || !relink) return;
  card.hidden = asset.storageMode !== "index";
  if (card.hidden) return;
  show("checking", { title: translate("sourceHealth.title"), detail: translate("sourceHealth.checking") });
  const enable = disableForNow(check);
  relink.hidden = true;
  const isShown = () => detailApp.getCurrentModelId() === asset.id;
  try {
    const path = `/api/models/${encodeURIComponent(asset.id)}/source-health/check`;
    const health = await apiClient.post<SourceHealth>(path, {});
    const status = health.status || INVALID;
    updateAssetRecord(asset, { sync_state: status === "healthy" ? "ok" : status });
    if (!isShown()) return;
    show(status, sourceHealthText(health));
    relink.hidden = status === "healthy";
    if (status === "healthy") hideRelinkCandidates();
    redrawLibrary();
  } catch (error) {
    if (!isShown()) return;
    show(INVALID, sourceHealthText({}));
    relink.hidden = false;
    if (reportsFailure) showToast(translate("sourceHealth.checkFailed", errorMessage(error)), "error");
  }
  relink.onclick = () => void relinkSource(asset, () => checkSourceHealth(asset));
  enable();
  check.onclick = () => void checkSourceHealth(asset, true);

  function show(status: string, { title, detail }: ReturnType<typeof sourceHealthText>) {
    card!.dataset.status = status;
    byId("source-health-title")?.replaceChildren(title);
    byId("source-health-detail")?.replaceChildren(detail);
  }
}

function sourceHealthText(health: SourceHealth): { title: string; detail: string } {
  const { expectedFiles = 0, availableFiles = 0, missingFiles = 0, changedFiles = 0 } = health;
  switch (health.status) {
    case "healthy":
      return {
        title: translate("sourceHealth.healthyTitle"),
        detail: translate("sourceHealth.healthyDetail", availableFiles, expectedFiles),
      };
    case "missing":
      return {
        title: translate("sourceHealth.missingTitle"),
        // Where the folder itself has gone, no file of it was looked for.
        detail: translate("sourceHealth.missingDetail", missingFiles || expectedFiles, expectedFiles),
      };
    case "changed":
      return {
        title: translate("sourceHealth.changedTitle"),
        detail: translate("sourceHealth.changedDetail", changedFiles),
      };
    case "offline":
      return { title: translate("sourceHealth.offlineTitle"), detail: translate("sourceHealth.offlineDetail") };
    case "inaccessible":
      return {
        title: translate("sourceHealth.inaccessibleTitle"),
        detail: translate("sourceHealth.inaccessibleDetail"),
      };
    default:
      return { title: translate("sourceHealth.invalidTitle"), detail: translate("sourceHealth.invalidDetail") };
  }
}
