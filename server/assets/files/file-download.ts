import type { EventActor } from "../../../common/asset-events.ts";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import { removeWhenFree, renameWhenFree } from "../../files/held-files.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { arrivalPath } from "../places/storage-disk.ts";
import { addFileToAsset, type FileServices } from "./new-file.ts";
import { plainStoredName } from "./stored-name.ts";

type Library = ChangeServices & FileServices & Pick<OutboundHttp, "downloadToFile">;

/** Downloads a file into an asset. The entry that had only the address until now gets it, else there is a new one. */
export async function downloadIntoAsset(
  library: Library,
  assetId: string,
  { url, filename }: { url: string; filename?: string },
  actor?: EventActor,
) {
  const name = filename || new URL(url).pathname.split("/").pop() || `file_${Date.now()}.stl`;
  // The asset may change while the file is on its way: only when it is there, its place is chosen.
  const arrival = arrivalPath(library.DIRS.downloads);
  try {
    await library.downloadToFile(url, arrival);
    const { before, entry } = await addFileToAsset(library, assetId, {
      name,
      url,
      localName: plainStoredName(assetId, name),
      replaces: (entry) => entry.url === url,
      write: (stagedPath) => renameWhenFree(arrival, stagedPath),
      actorId: actor?.id,
    });
    const { localName, size } = entry;
    recordAssetChange(library, {
      actor,
      id: assetId,
      before,
      after: library.getModelById(assetId),
      sidecarsOf: [assetId],
      audit: "UPDATE",
      pluginAudit: { operation: "DOWNLOAD_FILE", metadata: { localName, size } },
      event: { type: "model.file_downloaded", payload: { id: assetId, localName, size } },
    });
    return { success: true, localName, size };
  } finally {
    removeWhenFree(arrival);
  }
}
