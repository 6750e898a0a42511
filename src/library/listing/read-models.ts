import { apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { joinWithoutTwins } from "./listed-assets.ts";

/** As many as the server puts into one answer. */
const PAGE_SIZE = 10_000;

interface Page {
  models: Asset[];
  pages: number;
}

/** Reads all live assets that a query of the asset list finds, however many there are. */
export async function readAllModels(query: Readonly<Record<string, string>>): Promise<Asset[]> {
  let models: Asset[] = [];
  let pageCount = 1;
  for (let page = 1; page <= pageCount; page++) {
    const parameters = new URLSearchParams({ ...query, page: String(page), limit: String(PAGE_SIZE) });
    const answer = await apiClient.get<Page>(`/api/models?${parameters}`);
    models = joinWithoutTwins(models, answer.models);
    pageCount = answer.pages;
  }
  return models;
}
