import { listAssets } from "../library/search/own-search.ts";
import { apiClient } from "../shell/api.ts";
import { tField } from "../shell/i18n.ts";

/**
 * Has the server carry out one of the actions of a suggestion: it alone knows what they mean for the assets that the
 * suggestion is about. When there is only something to look at, the library lists it under the suggestion's title.
 */
export async function carryOutSuggestion(id: string, title: unknown, action = 0): Promise<void> {
  const path = `/api/agent/suggestions/${encodeURIComponent(id)}/resolve`;
  const { affectedIds } = await apiClient.post<{ affectedIds?: string[] }>(path, { action });
  if (affectedIds) await listAssets(affectedIds, tField(title));
}
