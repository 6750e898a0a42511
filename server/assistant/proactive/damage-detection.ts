/*
 * Judges a batch by its file entries alone, without touching the disk, and puts all hits into one
 * suggestion. Its action names no asset; the ids travel in affectedIds.
 */
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import type { DetectionServices, Noticed } from "./noticed.ts";

/** Finds assets with an empty file, or with one that never arrived. */
export async function detectDamage(
  _services: DetectionServices,
  batch: readonly ThinAssetRecord[],
): Promise<Noticed | null> {
  // One bad entry is enough. An entry with neither localName nor url doesn't count as missing, and
  // an unknown size isn't 0.
  const damaged = batch.filter(({ files }) =>
    files.some(({ size, localName, url }) => size === 0 || (!localName && Boolean(url))),
  );
  if (damaged.length === 0) return null;
  return {
    type: "damage",
    severity: "action_required",
    title: { key: "proactiveAgent.damage.title", args: [damaged.length] },
    body: { key: "proactiveAgent.damage.body", args: [] },
    affectedIds: damaged.map(({ id }) => id),
    actions: [{ labelKey: "proactiveAgent.action.markRed", tool: "update_model", args: { colorLabel: "red" } }],
  };
}
