/*
 * Has the server split a 3MF file into STL files and tells the user the outcome in a toast. The
 * two buttons are locked while the request runs and get their labels back afterwards; the request
 * itself can also be made without them. After a success the models are fetched again, and the
 * asset's detail is reopened if it is still the current one.
 */
import { apiClient } from "../../shell/api.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { viewerApp } from "./viewer-app.ts";

const BUTTONS = { "pso-split-one": "html.splitThisPartBtn", "pso-split-all": "html.splitAllPartsBtn" } as const;
type ButtonId = keyof typeof BUTTONS;

/** Splits the 3MF file of the open asset that the viewer shows. */
export async function splitThreeMfParts(pressed: ButtonId, relPath: string, partIndex?: number): Promise<void> {
  const assetId = viewerApp.getCurrentModelId();
  if (!assetId) return;
  // Both are locked, whichever was pressed, so that no second split can be started from them
  // meanwhile.
  for (const id of Object.keys(BUTTONS)) byId<HTMLButtonElement>(id)!.disabled = true;
  byId(pressed)?.replaceChildren(translate("viewer.splittingLabel"));
  // Failures of the request are caught in there and shown as a toast, so the buttons are released
  // after them too.
  await splitThreeMf(assetId, relPath, partIndex);
  resetSplitButtons();
}

/** Makes an STL file of one part of an asset's 3MF file, or of each, and says what became of it. */
export async function splitThreeMf(assetId: string, relPath: string, partIndex?: number): Promise<void> {
  try {
    const path = `/api/models/${encodeURIComponent(assetId)}/split-3mf`;
    // Compared with undefined because 0 is a valid part; without an index the server is asked for
    // all of them.
    const body = partIndex === undefined ? { relPath } : { relPath, partIndex };
    const { success, count, error } = await apiClient.post<SplitAnswer>(path, body);
    if (!success) {
      showToast(translate("detail.splitFailedPrefix") + (error || translate("detail.unknownError")), "error");
      return;
    }
    showToast(translate("detail.splitSuccessToast", count), "success");
    await viewerApp.fetchModels();
    // The user may have opened another asset during the two requests, and that one must not be
    // replaced.
    if (viewerApp.getCurrentModelId() === assetId) viewerApp.reopenDetail(assetId);
  } catch (error) {
    showToast(translate("detail.splitErrorPrefix") + errorMessage(error), "error");
  }
}

interface SplitAnswer {
  success: boolean;
  count: number;
  error?: string;
}

export function resetSplitButtons(): void {
  for (const [id, label] of Object.entries(BUTTONS)) {
    const button = byId<HTMLButtonElement>(id);
    button?.replaceChildren(translate(label));
    if (button) button.disabled = false;
  }
}
