/*
 * Sends the active tab's address and title to the server, tells the outcome in a toast and then
 * reloads the models. The module's isCapturing flag allows one capture at a time, whether it was
 * begun by the button or by another caller. showBusy sets and clears that flag together with the
 * look of the button.
 */
import { apiClient } from "../shell/api.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import { errorMessage } from "../shell/display-values.ts";
import { byId } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { showToast } from "../shell/toast.ts";
import { activeBrowserTab } from "./tab-list.ts";

interface CaptureAnswer {
  success?: boolean;
  files?: number;
  reused?: boolean;
  inboxStatus?: string;
  error?: string;
}

let app: Pick<AppContext, "fetchModels"> = standBy;
let isCapturing = false;

export function initPageCapture(given: typeof app): void {
  app = given;
  byId("qb-capture-btn")?.addEventListener("click", () => void grabCurrentPage());
}

/** Keeps the shown page as an asset that links to it. */
export async function grabCurrentPage(): Promise<void> {
  if (isCapturing) return;
  const tab = activeBrowserTab();
  if (!tab?.url) {
    showToast(translate("browserTabs.noCurrentPageUrl"));
    return;
  }
  // Nothing is awaited between the check of isCapturing and this call, so two quick clicks can't
  // both get through.
  showBusy(true);
  try {
    const page = { filename: "", sourceUrl: tab.url, pageTitle: tab.title || tab.url };
    const answer = await apiClient.post<CaptureAnswer | null>("/api/import-from-download", page);
    // Only an explicit success with a file count of exactly 0 passes. A null answer or a missing
    // count is thrown as well and ends in the error toast.
    if (answer?.success !== true || answer.files !== 0) throw new Error(answer?.error ?? "");
    showToast(translate(outcomeKey(answer)), "success");
    await app.fetchModels();
  } catch (error) {
    showToast(translate("browserTabs.captureFailedPrefix") + errorMessage(error), "error");
  } finally {
    showBusy(false);
  }
}

function outcomeKey({ reused, inboxStatus }: CaptureAnswer) {
  // Reuse comes first: an answer with both reused and the inbox status is told as reused.
  if (reused) return "browserTabs.captureReused";
  return inboxStatus === "inbox" ? "browserTabs.pageSavedToInbox" : "browserTabs.done";
}

function showBusy(isBusy: boolean): void {
  // Set before the elements are looked up, so the lock holds even on a page without the button.
  isCapturing = isBusy;
  const button = byId<HTMLButtonElement>("qb-capture-btn");
  const label = byId("qb-capture-label");
  if (!button || !label) return;
  button.disabled = isBusy;
  button.setAttribute("aria-busy", String(isBusy));
  const textKey = isBusy ? "browserTabs.capturing" : "browserTabs.captureBtn";
  label.dataset.i18n = textKey; // the language can be changed meanwhile
  label.textContent = translate(textKey);
}
