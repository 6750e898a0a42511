import { apiClient } from "../../shell/api.ts";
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

export function bindVersionButtons(): void {
  for (const id of ["add-version-btn", "save-version-btn"]) {
    byId(id)?.addEventListener("click", () => void saveModelVersion());
  }
}

async function saveModelVersion(): Promise<void> {
  const id = detailApp.getCurrentModelId();
  if (!id) return;
  const title = translate("saveVersionTitle");
  const versionName = await promptDialog(translate("saveVersionNamePrompt"), { title });
  if (versionName === null) return;
  const notes = (await promptDialog(translate("saveVersionNotesPrompt"), { title })) ?? "";
  try {
    const answer = await apiClient.post<{ ok?: boolean; version?: FileListVersion }>(pathOf(id), {
      versionName,
      notes,
    });
    if (!answer.ok) return;
    showToast(translate("modelActions.savedVersionToast", answer.version?.name ?? versionName), "success");
  } catch (error) {
    return reportFailure(error);
  }
  await loadVersionList(id);
}

/** Lists the versions of an asset, unless another one is shown by the time they are known. */
export async function loadVersionList(assetId: string): Promise<void> {
  const section = byId("versions-section");
  const list = byId("version-list");
  if (!section || !list) return;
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
