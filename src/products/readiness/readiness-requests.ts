/*
 * Fetches a product's readiness for one channel, and later pages of its issues, from two addresses
 * under the same path. The caller's signal can abort either request.
 */
import type { ReadinessAnswer, ReadinessIssuePage } from "../../../common/product/readiness.ts";
import { apiClient } from "../../shell/api.ts";

export type Readiness = ReadinessAnswer["platforms"][number];

const PAGE_SIZE = 50;

/** How ready a product is for one channel, with the first issues of each level. */
export async function fetchReadiness(productId: string, platform: string, signal: AbortSignal): Promise<Readiness> {
  const query = new URLSearchParams({ platform });
  const { platforms } = await apiClient.get<ReadinessAnswer>(`${addressOf(productId)}?${query}`, { signal });
  // One platform was asked for, so the first answer is the one; an empty array becomes an error
  // instead of an undefined result.
  const [readiness] = platforms;
  if (!readiness) throw new Error("ProductPack readiness result is unavailable.");
  return readiness;
}

export function fetchIssuePage(
  productId: string,
  platform: string,
  cursor: string,
  signal: AbortSignal,
): Promise<ReadinessIssuePage> {
  const query = new URLSearchParams({ platform, cursor, limit: String(PAGE_SIZE) });
  return apiClient.get(`${addressOf(productId)}/issues?${query}`, { signal });
}

function addressOf(productId: string): string {
  // Encoded so that an ID with a slash, such as "a/b", stays one segment of the path.
  return `/api/product-pack/${encodeURIComponent(productId)}/readiness`;
}
