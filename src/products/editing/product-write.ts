import { readProductRecord } from "../../../common/product/product-record.ts";
import { readAsset } from "../../detail/read-asset.ts";
import { runAgentTool } from "../../shell/agent-tool.ts";
import type { ProductEdit } from "./edited-part.ts";

/** The state of a product on which a change builds. */
export interface KnownState {
  id: string;
  /** Every change of the asset raises it, also a rating, a new cover or its analysis. */
  version: number;
  /** When the product's own record was changed. */
  updatedAt: string;
}

export interface ProductWrite extends Partial<ProductEdit> {
  /** Assets that are to belong to it, too. */
  linkedAssetIds?: readonly string[];
}

export type WriteOutcome =
  | { outcome: "done"; version: number }
  /** Somebody else has changed the product since; nothing was written. */
  | { outcome: "outdated" }
  | { outcome: "failed"; reason: string; code?: string; detail?: unknown };

/** Changes a product, unless that would overwrite what somebody else has done to it. */
export async function writeProduct({ id, version, updatedAt }: KnownState, write: ProductWrite): Promise<WriteOutcome> {
  const { metadata = {}, clearFields = [], linkedAssetIds = [] } = write;
  const answer = await runAgentTool<{ version: number }>("asset.product.upsert_metadata", {
    assetId: id,
    metadata,
    clearFields,
    linkedAssetIds,
    expectedVersion: version,
  });
  if (answer.outcome === "done") return { outcome: "done", version: answer.result.version };
  if (answer.code !== "PRODUCTPACK_VERSION_CONFLICT") return { ...answer, outcome: "failed" };
  const stored = await readAsset(id).catch(() => null);
  if (!stored) return { ...answer, outcome: "failed" };
  if (readProductRecord(stored).updatedAt !== updatedAt) return { outcome: "outdated" };
  return writeProduct({ id, version: stored.version ?? 1, updatedAt }, write);
}
