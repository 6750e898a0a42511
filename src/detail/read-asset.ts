import { apiClient } from "../shell/api.ts";
import type { Asset } from "../shell/assets/library-records.ts";

/**
 * An asset read by its id has its tags in small letters; the next change of a tag would store them so. The selection's
 * answer has them as they are.
 */
export async function readAsset(id: string): Promise<Asset | null> {
  const [asset, [resolved]] = await Promise.all([
    apiClient.get<Asset>(`/api/models/${encodeURIComponent(id)}`),
    readAssets([id]),
  ]);
  return resolved ? { ...asset, tags: resolved.tags } : asset;
}

/** Those that are still there, in the order of their ids. */
export async function readAssets(ids: readonly string[]): Promise<Asset[]> {
  const { models } = await apiClient.post<{ models: Asset[] }>("/api/models/export-resolve", { ids });
  return ids.flatMap((id) => models.find((model) => model.id === id) ?? []);
}
