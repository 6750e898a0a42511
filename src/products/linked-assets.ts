import { readAssets } from "../detail/read-asset.ts";
import { runAgentTool } from "../shell/agent-tool.ts";
import type { Asset } from "../shell/assets/library-records.ts";

/** The assets that belong to a product, in the order in which they were added; none when they can't be read. */
export async function readLinkedAssets(productId: string): Promise<Asset[]> {
  const answer = await runAgentTool<{ edges: { target_asset_id: string }[] }>("asset.relations.list", {
    assetId: productId,
    direction: "out",
    relation: "product_asset",
  });
  if (answer.outcome !== "done" || answer.result.edges.length === 0) return [];
  const ids = answer.result.edges.map((edge) => edge.target_asset_id).reverse(); // the newest comes first
  return readAssets(ids).catch(() => []);
}
