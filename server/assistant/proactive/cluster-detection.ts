/*
 * Has the vectors searched for the largest group of alike assets in a batch, links its members in
 * the database, lets the language model name it, and returns a suggestion with a button for the
 * collection. The links are stored at once, whatever the user does with the suggestion; the
 * collection is not made here.
 */
import { storeRelation } from "../../assets/asset-relations.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import type { DetectionServices, Noticed } from "./noticed.ts";

/**
 * Both the limit for the search and the confidence written to each link, which is therefore not a
 * similarity measured for that pair.
 */
const THRESHOLD = 0.85;
const NAMING_INSTRUCTIONS =
  "Name this group of assets with a short collection label (1-3 words), in the same language as the names below. Output only the name — no quotes, no explanation.";

/** Finds the most assets that are about the same thing, and suggests a collection for them. */
export async function detectCluster(
  { db, assetVectors, languageModel }: DetectionServices,
  batch: readonly ThinAssetRecord[],
): Promise<Noticed | null> {
  const ids = batch.map(({ id }) => id);
  const cluster = await assetVectors.findLargestCluster(ids, THRESHOLD);
  const [first, ...others] = cluster;
  if (!first) return null;
  const provenance = { method: "embedding_cosine", threshold: THRESHOLD };
  // The links form a star around the first asset: four assets get three links, not six.
  for (const id of others) {
    storeRelation(db, { source: first, target: id, relation: "similar_to", confidence: THRESHOLD, provenance });
  }
  // The cluster may hold ids from the batch only; for another one the lookup finds nothing and
  // reading its name throws.
  const names = cluster.map((id) => batch.find((asset) => asset.id === id)!.name).filter(Boolean);
  const label = await suggestName(languageModel, names);
  return {
    type: "cluster",
    severity: "info",
    title: { key: "proactiveAgent.cluster.title", args: [label] },
    body: { key: "proactiveAgent.cluster.body", args: [cluster.length] },
    affectedIds: cluster,
    actions: [
      {
        labelKey: "proactiveAgent.action.createCollection",
        labelArgs: [label],
        tool: "create_collection_from_cluster",
        args: { name: label, ids: cluster },
      },
    ],
  };
}

async function suggestName({ callLLM }: DetectionServices["languageModel"], names: readonly string[]): Promise<string> {
  const content = `${NAMING_INSTRUCTIONS}\nNames: ${names.slice(0, 6).join(", ")}`;
  // A failed call counts as an empty reply, so the suggestion still comes, named after the first
  // asset or with the fixed words.
  const reply = await callLLM([{ role: "user", content }], { maxTokens: 20, temperature: 0.3 }).catch(() => "");
  const label = reply
    .trim()
    .replace(/["「」]/g, "")
    .slice(0, 20);
  return label || names[0]?.slice(0, 12) || "Related assets";
}
