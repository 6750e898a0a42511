import { apiClient } from "../shell/api.ts";
import { errorMessage } from "../shell/display-values.ts";
import { byId } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { showToast } from "../shell/toast.ts";
import { viewerApp } from "./viewer-app.ts";

const BUTTONS = { "pso-split-one": "html.splitThisPartBtn", "pso-split-all": "html.splitAllPartsBtn" } as const;
type ButtonId = keyof typeof BUTTONS;

/** Makes an STL file of one part of the asset's 3MF file, or of each. */
export async function splitThreeMfParts(pressed: ButtonId, relPath: string, partIndex?: number): Promise<void> {
  const assetId = viewerApp.getCurrentModelId();
  if (!assetId) return;
  for (const id of Object.keys(BUTTONS)) byId<HTMLButtonElement>(id)!.disabled = true;
  byId(pressed)?.replaceChildren(translate("viewer.splittingLabel"));
  try {
    const body = partIndex === undefined ? { relPath } : { relPath, partIndex };
    const { count } = await apiClient.post<{ count: number }>(`/api/models/${assetId}/split-3mf`, body);
    showToast(translate("detail.splitSuccessToast", count), "success");
    await viewerApp.fetchModels();
    if (viewerApp.getCurrentModelId() === assetId) viewerApp.reopenDetail(assetId);
  } catch (error) {
    showToast(translate("detail.splitErrorPrefix") + errorMessage(error), "error");
  }
  resetSplitButtons();
}

export function resetSplitButtons(): void {
  for (const [id, label] of Object.entries(BUTTONS)) {
    const button = byId<HTMLButtonElement>(id);
    button?.replaceChildren(translate(label));
    if (button) button.disabled = false;
  }
}
