import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { apiClient } from "../../shell/api.ts";
import { translate } from "../../shell/i18n.ts";
import { noteAddedFile } from "../shown-asset.ts";

/** Gets a file that an asset only knows by its address into the library. The pressed button says how that goes. */
export async function downloadRemoteFile(
  assetId: string,
  file: AssetFileEntry,
  button: HTMLButtonElement,
): Promise<void> {
  button.disabled = true;
  button.textContent = translate("detail.downloading");
  const stored = await requestDownload(assetId, file);
  if (stored) {
    noteAddedFile(assetId, { ...file, ...stored, downloaded: true });
    return;
  }
  button.disabled = false;
  button.classList.add("btn-danger");
  button.textContent = translate("detail.downloadFailedShort");
}

async function requestDownload(assetId: string, { url }: AssetFileEntry) {
  const path = `/api/models/${encodeURIComponent(assetId)}/files`;
  type Answer = { success?: boolean; localName: string; size: number };
  const { success, localName, size } = await apiClient.post<Answer>(path, { url }).catch(() => ({}) as Answer);
  return success ? { localName, size } : null;
}
