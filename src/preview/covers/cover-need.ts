import { apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";

/** Whether an asset is left without a cover unless the page makes one. The loaded list is too old to tell. */
export async function needsPageCover(assetId: string): Promise<boolean> {
  const { cover, preview_status } = await apiClient.get<Asset>(`/api/models/${assetId}`);
  return !cover && preview_status !== "pending"; // the server's own cover is the better one, and on its way
}
