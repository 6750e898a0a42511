/*
 * Catches what fails unhandled on the page, logs it in memory and shows the latest failure in an
 * overlay. Both window listeners turn their event into a message and a stack and pass them to one
 * function, which logs first and draws second. The log lasts as long as the page and leaves it
 * only as a file, once the user has agreed.
 */
import { byId, el, setText } from "./element.ts";
import { translate } from "./i18n.ts";
import { releaseFocus, trapFocus } from "./overlays/a11y.ts";
import { confirmDialog } from "./overlays/dialogs.ts";
import { closeByEscape } from "./overlays/escape-key.ts";

interface Failure {
  ts: string;
  msg: string;
  stack: string;
}

/** Everything that went wrong since the page was loaded, oldest first. */
const crashLog: Failure[] = [];

declare global {
  interface Window {
    showCrashOverlay: typeof showCrashOverlay;
    exportCrashLog: typeof exportCrashLog;
  }
}

/** Shows every error and rejection that nothing else handled, so that no failure stays silent. */
export function initCrashOverlay(): void {
  window.showCrashOverlay = showCrashOverlay;
  window.exportCrashLog = exportCrashLog;
  window.addEventListener("error", ({ message, error, filename, lineno, colno }) => {
    // Chromium reports a size observer that needs one more frame as an error; nothing has failed.
    if (!error && message.startsWith("ResizeObserver loop")) return;
    // Without an error object the position stands in for the stack, such as "app.js:3:7".
    showCrashOverlay(message, error ? String(error.stack ?? "") : [filename, lineno, colno].join(":"));
  });
  // A rejection may carry any value; one that isn't an Error is shown as text, without a stack.
  window.addEventListener("unhandledrejection", ({ reason }) => {
    if (reason instanceof Error) showCrashOverlay(reason.message, reason.stack ?? "");
    else showCrashOverlay(String(reason), "");
  });
  byId("crash-export-btn")?.addEventListener("click", exportCrashLog);
  byId("crash-reload-btn")?.addEventListener("click", () => location.reload());
  byId("crash-dismiss-btn")?.addEventListener("click", hideCrashOverlay);
  closeByEscape(byId("crash-overlay"), hideCrashOverlay);
}

function showCrashOverlay(message: string, stack: string): void {
  // Logged before the overlay is looked up, so a page without one still has the failure to export.
  crashLog.push({ ts: new Date().toISOString(), msg: message, stack });
  // Only the display gets the substitute text; the log keeps the empty message.
  setText("crash-msg", message || translate("modelActions.unknownError"));
  setText("crash-stack", stack);
  const overlay = byId("crash-overlay");
  // Ends here when there is no overlay or when it is already open. In the second case the new
  // texts are in place, and the focus is neither trapped again nor moved.
  if (!overlay?.hidden) return;
  overlay.hidden = false;
  trapFocus(overlay);
  byId("crash-dismiss-btn")?.focus();
}

export async function exportCrashLog(): Promise<void> {
  const isConfirmed = await confirmDialog(translate("crashOverlay.exportConfirm"), {
    title: translate("crashOverlay.exportConfirmTitle"),
    confirmText: translate("crashOverlay.exportBtn"),
    cancelText: translate("common.cancel"),
  });
  if (!isConfirmed) return;
  const href = URL.createObjectURL(new Blob([JSON.stringify(crashLog, null, 2)], { type: "application/json" }));
  el("a", { href, download: `crash-${Date.now()}.json` }).click();
  // The address would otherwise hold the blob in memory until the page is left.
  URL.revokeObjectURL(href);
}

function hideCrashOverlay(): void {
  const overlay = byId("crash-overlay");
  if (!overlay) return;
  overlay.hidden = true;
  releaseFocus(overlay);
}
