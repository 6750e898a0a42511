import { ApiError, apiClient } from "../../shell/api.ts";
import { formatDate } from "../../shell/date-texts.ts";
import { byId, el } from "../../shell/element.ts";
import { reportFailure } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { promptDialog } from "../../shell/overlays/dialogs.ts";
import { showToast } from "../../shell/toast.ts";
import { detailApp } from "../shown-asset.ts";

/** A list of an asset's files as it once was. */
interface FileListVersion {
  id: string;
  name: string;
  notes?: string | null;
  /** ISO time. */
  savedAt: string;
}

const pathOf = (assetId: string) => `/api/models/versions/${encodeURIComponent(assetId)}`;

const SAVE_BUTTONS = ["add-version-btn", "save-version-btn"];
/** The assets of which a version is being saved: that waits for other programs that write to their files. */
const saving = new Set<string>();

export function bindVersionButtons(): void {
  for (const id of SAVE_BUTTONS) {
    const button = byId<HTMLButtonElement>(id);
    button?.addEventListener("click", () => void saveModelVersion(button));
  }
}

async function saveModelVersion(button: HTMLButtonElement): Promise<void> {
  const id = detailApp.getCurrentModelId();
  if (!id) return;
  const title = translate("saveVersionTitle");
  const versionName = await promptDialog(translate("saveVersionNamePrompt"), { title });
  if (versionName === null) return;
  const notes = (await promptDialog(translate("saveVersionNotesPrompt"), { title })) ?? "";
  const hadFocus = document.activeElement === button; // which it loses meanwhile
  saving.add(id);
  markSaveButtons();
  showToast(translate("modelActions.savingVersion"), "info", 0);
  try {
    const answer = await apiClient.post<{ version?: FileListVersion }>(pathOf(id), { versionName, notes });
    showToast(translate("modelActions.savedVersionToast", answer.version?.name ?? versionName), "success");
  } catch (error) {
    if (error instanceof ApiError && error.code === "SOURCE_STILL_WRITTEN") {
      showToast(translate("modelActions.versionFilesInWork"), "error", 8000);
    } else reportFailure(error);
  } finally {
    saving.delete(id);
    markSaveButtons();
    if (hadFocus && document.activeElement === document.body) button.focus();
  }
  await loadVersionList(id);
}

function markSaveButtons(): void {
  const isSaving = saving.has(detailApp.getCurrentModelId() ?? "");
  for (const id of SAVE_BUTTONS) {
    const button = byId<HTMLButtonElement>(id);
    if (!button) continue;
    button.disabled = isSaving;
    button.ariaBusy = String(isSaving);
  }
}

/** Lists the versions of an asset, unless another one is shown by the time they are known. */
export async function loadVersionList(assetId: string): Promise<void> {
  const section = byId("versions-section");
  const list = byId("version-list");
  if (!section || !list) return;
  markSaveButtons();
  let versions: FileListVersion[] = [];
  try {
    versions = (await apiClient.get<{ versions?: FileListVersion[] }>(pathOf(assetId))).versions ?? [];
  } catch {
    // As if there were none.
  }
  if (detailApp.getCurrentModelId() !== assetId) return;
  section.hidden = versions.length === 0;
  list.replaceChildren(...versions.map(createVersionRow));
}

function createVersionRow({ name, savedAt, notes }: FileListVersion): HTMLElement {
  return el(
    "div",
    { className: "file-row version-row" },
    icon("history"),
    el("span", { className: "cut", dir: "auto", title: name }, name),
    el("span", { className: "meta num" }, formatDate(savedAt)),
    notes && el("p", { className: "hint", dir: "auto" }, notes),
  );
}
