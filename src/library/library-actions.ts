import { openSite } from "../browser/site-links.ts";
import { apiClient } from "../shell/api.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import type { Asset } from "../shell/assets/library-records.ts";
import { byId } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { writeStoredJson } from "../shell/page-storage.ts";
import { showToast } from "../shell/toast.ts";
import { decideInboxAsset, type InboxDecision } from "./inbox/inbox-decision.ts";

const MAX_HISTORY = 200;

let app: Pick<
  AppContext,
  "fetchModels" | "getCurrentModelId" | "getBrowseHistory" | "setBrowseHistory" | "closeRightPanel"
> = standBy;

export function initLibraryActions(given: typeof app): void {
  app = given;
  byId("detail-archive-btn")?.addEventListener("click", () => void decideCurrentAsset("archive"));
  byId("detail-ignore-btn")?.addEventListener("click", () => void decideCurrentAsset("ignore"));
}

/** Remembers that an asset was opened. */
export function trackHistory(id: string): void {
  const history = [id, ...app.getBrowseHistory().filter((known) => known !== id)].slice(0, MAX_HISTORY);
  app.setBrowseHistory(history);
  writeStoredJson("qb_history", history);
}

/** Fetches the first file that isn't here yet; where that can't be done, the page that it comes from has to do. */
export async function downloadMissingFile({ id, files, sourceUrl }: Asset): Promise<void> {
  const missing = files?.find((file) => !file.downloaded && file.url);
  if (missing) {
    const path = `/api/models/${encodeURIComponent(id)}/files`;
    const answer = await apiClient.post<{ success?: boolean }>(path, { url: missing.url });
    if (answer?.success === true) await app.fetchModels();
    else openSourcePage(sourceUrl);
  } else if (!openSourcePage(sourceUrl)) {
    showToast(translate("libraryActions.noDownloadableFile"), "warning");
  }
}

async function decideCurrentAsset(decision: InboxDecision): Promise<void> {
  const id = app.getCurrentModelId();
  if (!id) return;
  const outcome = await decideInboxAsset(id, decision);
  if (outcome === "done" && app.getCurrentModelId() === id) app.closeRightPanel();
  if (outcome !== "refused") await app.fetchModels();
}

/** False when there is none to open. */
function openSourcePage(address: string | null | undefined): boolean {
  if (!address || !/^https?:/i.test(address)) return false; // any other kind could run as a script
  openSite(address);
  return true;
}
