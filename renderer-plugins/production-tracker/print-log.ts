import type { TrackerApi } from "./tracker-api.ts";

const LOG_PAUSE_MS = 600_000;

/** Notes a print whenever an asset is opened in the slicer, but not for every look at the same one. */
export function createPrintLog(api: TrackerApi) {
  const { t } = api.i18n;
  const loggedAt = new Map<string, number>();

  return async function logPrint(assetId: string | null): Promise<void> {
    const now = Date.now();
    if (!assetId || now - (loggedAt.get(assetId) ?? Number.NEGATIVE_INFINITY) < LOG_PAUSE_MS) return;
    loggedAt.set(assetId, now);
    const body = JSON.stringify({ note: t("productionTracker.autoLogNote") });
    try {
      await api._hostRequest(`/api/models/${encodeURIComponent(assetId)}/print`, { method: "POST", body });
    } catch {
      return; // the slicer opens all the same, and that is what the user wanted
    }
    api.ui.notify(t("productionTracker.autoLoggedToast"), "info");
  };
}
