/*
 * Gives assets tags in two ways: the language model tags the open asset at a button's click, and
 * `window.runAutoClassify` tags the whole library. Both post to the server and report in toasts.
 * The first writes the new tags into the asset's record itself, while the second has the library
 * fetched again. Both reach the page through `app`, which is a stand-by until initAiTags is
 * called.
 */
import { renderTagEditor } from "../detail/info/tag-editor.ts";
import { findDetailAsset, updateAssetRecord } from "../detail/shown-asset.ts";
import { apiClient } from "../shell/api.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import { errorMessage } from "../shell/display-values.ts";
import { byId } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { disableForNow } from "../shell/overlays/page-dialog.ts";
import { showToast } from "../shell/toast.ts";

type Given = Pick<AppContext, "getModels" | "getCurrentModelId" | "fetchModels">;
let app: Given = standBy;

const OUTCOME_SHOWN_FOR_MS = 2000;

/** Binds the button that has the language model suggest tags for the asset that is open. */
export function initAiTags(given: Given): void {
  app = given;
  const button = byId<HTMLButtonElement>("ai-tag-btn");
  button?.addEventListener("click", () => void tagCurrentAsset(button));
}

async function tagCurrentAsset(button: HTMLButtonElement): Promise<void> {
  const modelId = app.getCurrentModelId();
  if (!modelId) return;
  // The button stays disabled until the outcome has been shown for 2 seconds, so no second request
  // can start from it meanwhile.
  const enable = disableForNow(button);
  button.textContent = "⏳…";
  // classify reports a failed request as a short text instead of throwing, so the timer that
  // enables the button is still set.
  button.textContent = await classify(modelId);
  setTimeout(() => {
    button.dataset.i18n = "aiConfig.aiTagBtn"; // the words that the language change knew are gone
    button.textContent = translate("aiConfig.aiTagBtn");
    enable();
  }, OUTCOME_SHOWN_FOR_MS);
}

async function classify(modelId: string): Promise<string> {
  try {
    const answer = await apiClient.post<{ success?: boolean; tags?: string[]; error?: string }>("/api/ai-classify", {
      modelId,
    });
    if (answer?.success) {
      showTags(modelId, answer.tags ?? []);
      return translate("aiConfig.doneShort");
    }
    // The server can also refuse within an ordinary answer, which doesn't reach the catch below.
    showToast(`${translate("aiConfig.classifyFailedPrefix")}${answer?.error ?? ""}`, "error");
    return translate("aiConfig.failedShort");
  } catch (error) {
    showToast(errorMessage(error), "error");
    return translate("aiConfig.errorShort");
  }
}

/** The library is read again by itself, but the panel keeps what it shows. */
function showTags(modelId: string, tags: string[]): void {
  const asset = findDetailAsset(modelId);
  if (!asset) return;
  const changed = updateAssetRecord(asset, { tags });
  // The user may have opened another asset during the request. The record gets its tags all the
  // same, but the editor is redrawn only if this asset is still the one shown.
  if (app.getCurrentModelId() === modelId) renderTagEditor(changed);
}

/** Tags the whole library by the words in its names. */
async function runAutoClassify(): Promise<void> {
  showToast(translate("aiConfig.analyzing"), "info", 0);
  try {
    const { changed } = await apiClient.post<{ changed: number }>("/api/auto-classify");
    const text =
      changed > 0
        ? translate("aiConfig.classifiedCount", changed)
        : translate("aiConfig.alreadyAnalyzed", app.getModels().length);
    showToast(text, "success");
    if (changed > 0) await app.fetchModels(); // no event names the assets
  } catch (error) {
    showToast(`${translate("aiConfig.errorPrefix")}${errorMessage(error)}`, "error");
  }
}

declare global {
  interface Window {
    runAutoClassify?: typeof runAutoClassify;
  }
}
window.runAutoClassify = runAutoClassify;
