import { apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { disableDuring, disableForNow } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import { detailApp, findDetailAsset, updateAssetRecord } from "../shown-asset.ts";

interface RelinkCandidate {
  candidateId: string;
  label?: string;
  primaryName?: string;
  methods?: string[];
  matchedFiles: number;
  expectedFiles: number;
}

interface RelinkPreview {
  candidates?: RelinkCandidate[];
  scannedFiles?: number;
  /** The scan has reached its limit. */
  truncated?: boolean;
}

const METHOD_TEXTS: Record<string, TextKey> = {
  hash: "sourceRelink.matchHash",
  size: "sourceRelink.matchSize",
  relative_path: "sourceRelink.matchRelative",
};

/** Looks for the lost files of an asset in a folder that the user picks, and points the asset at what they choose. */
export async function relinkSource(asset: Asset, checkAgain: () => Promise<void>): Promise<void> {
  const bridge = desktopBridge();
  if (!bridge?.showRelinkFolderDialog) {
    showToast(translate("sourceRelink.desktopOnly"), "warning");
    return;
  }
  const rootPath = await bridge.showRelinkFolderDialog();
  const area = byId("source-relink-candidates");
  const button = byId<HTMLButtonElement>("source-relink-btn");
  const isShown = () => detailApp.getCurrentModelId() === asset.id;
  if (!rootPath || !area || !button || !isShown()) return;
  area.replaceChildren(translate("sourceRelink.scanning"));
  area.hidden = false;
  const enable = disableForNow(button);
  try {
    const preview = await apiClient.post<RelinkPreview>(pathOf(asset, "preview"), { rootPath });
    if (isShown()) area.replaceChildren(...describePreview(preview, useCandidate));
  } catch (error) {
    if (isShown()) area.replaceChildren(translate("sourceRelink.failed", errorMessage(error)));
  }
  if (isShown()) enable(); // otherwise it serves another asset by now

  async function useCandidate({ candidateId }: RelinkCandidate, choice: HTMLButtonElement) {
    const options = { title: translate("sourceRelink.confirmTitle"), confirmText: translate("sourceRelink.confirm") };
    if (!(await confirmDialog(translate("sourceRelink.confirmBody"), options))) return;
    await disableDuring(choice, () => reconnect(candidateId));
  }

  async function reconnect(candidateId: string) {
    try {
      await apiClient.post(pathOf(asset, "commit"), { candidateId, confirm: true });
      const found = await apiClient.get<Asset>(`/api/models/${encodeURIComponent(asset.id)}`);
      const { tags } = findDetailAsset(asset.id) ?? asset; // the answer has them in small letters
      if (found.id === asset.id) updateAssetRecord(asset, { ...found, tags });
    } catch (error) {
      showToast(translate("sourceRelink.failed", errorMessage(error)), "error");
      return;
    }
    showToast(translate("sourceRelink.success"), "success");
    if (!isShown()) return;
    hideRelinkCandidates();
    await checkAgain();
  }
}

/** Takes away what was found for another asset; its search may still be going on. */
export function resetRelink(): void {
  hideRelinkCandidates();
  const button = byId<HTMLButtonElement>("source-relink-btn");
  if (button) button.disabled = false;
}

export function hideRelinkCandidates(): void {
  const area = byId("source-relink-candidates");
  area?.replaceChildren();
  if (area) area.hidden = true;
}

function relinkMethodLabel(method: string): string {
  const key = Object.hasOwn(METHOD_TEXTS, method) ? METHOD_TEXTS[method] : undefined;
  return key ? translateKey(key) : method;
}

function describePreview(
  { candidates = [], scannedFiles = 0, truncated }: RelinkPreview,
  onUse: (candidate: RelinkCandidate, choice: HTMLButtonElement) => Promise<void>,
): HTMLElement[] {
  const summary =
    candidates.length === 0
      ? translate("sourceRelink.noCandidates")
      : translate("sourceRelink.resultSummary", scannedFiles, candidates.length);
  const parts: HTMLElement[] = [el("p", {}, summary)];
  if (truncated) parts.push(el("p", {}, translate("sourceRelink.truncated")));
  if (candidates.length > 0) parts.push(el("ul", {}, ...candidates.map(createCandidate)));
  return parts;

  function createCandidate(candidate: RelinkCandidate): HTMLElement {
    const { label, primaryName, methods = [], matchedFiles, expectedFiles } = candidate;
    const use = el("button", { type: "button", className: "btn btn-small" }, translate("sourceRelink.useCandidate"));
    use.dataset.candidateId = candidate.candidateId;
    use.addEventListener("click", () => void onUse(candidate, use));
    const found = methods.map(relinkMethodLabel).join(" · ");
    return el(
      "li",
      {},
      el("b", { dir: "auto" }, label || primaryName || ""),
      el("p", {}, translate("sourceRelink.candidateDetail", matchedFiles, expectedFiles, found)),
      use,
    );
  }
}

function pathOf({ id }: Asset, step: "preview" | "commit"): string {
  return `/api/models/${encodeURIComponent(id)}/source-relink/${step}`;
}
