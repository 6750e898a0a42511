import { stat } from "node:fs/promises";
import { recordOrEmpty } from "../../common/exact-record.ts";
import { stillWritten } from "../../server/files/files-at-rest.ts";
import type { DesktopContext } from "../desktop-context.ts";
import { packageChanged } from "./local-api.ts";

/**
 * Adds files that the user has dropped or picked to assets. The page can't send large ones itself: here its requests pass
 * through this process as texts.
 */
export function setupAssetFileUpload({
  messages,
  localApiUploadFile,
}: Pick<DesktopContext, "messages" | "localApiUploadFile">): void {
  messages.onRequest("upload-asset-file", async (_from, assetId, file) => {
    const { path, name } = recordOrEmpty(file);
    const { size } = await stat(String(path));
    const query = new URLSearchParams({ filename: String(name) });
    const apiPath = `/api/models/${encodeURIComponent(String(assetId))}/upload?${query}`;
    return localApiUploadFile(apiPath, String(path), size).catch((error: NodeJS.ErrnoException) => {
      throw error.code === packageChanged().code ? stillWritten() : error;
    });
  });
}
