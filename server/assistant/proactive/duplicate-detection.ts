import { storeRelation } from "../../assets/asset-relations.ts";
import { groupBy } from "../../assets/group-by.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { findFileToRead } from "../../files/asset-files.ts";
import { hashLocalFileContent } from "../../files/local-file-identity.ts";
import type { DetectionServices, Noticed } from "./noticed.ts";

const MOST_OLDER_ONES = 5;

/** Finds assets that hold exactly the same files as others, and notes for each whose duplicate it is. */
export async function detectDuplicates(
  services: DetectionServices,
  batch: readonly ThinAssetRecord[],
): Promise<Noticed | null> {
  const groups: ThinAssetRecord[][] = [];
  for (const assets of groupBy(
    batch.filter(({ fileHash }) => fileHash),
    ({ fileHash }) => fileHash,
  ).values()) {
    groups.push(...(await groupByContent(services, [...assets, ...findOlderOnes(services, assets)])));
  }
  if (groups.length === 0) return null;

  for (const [original, ...duplicates] of groups) {
    const provenance = { method: "sha256", hash: original!.fileHash };
    for (const { id } of duplicates) {
      const edge = { source: original!.id, target: id, relation: "duplicate_of", confidence: 1, provenance };
      storeRelation(services.db, edge);
    }
  }
  const affectedIds = groups.flat().map(({ id }) => id);
  return {
    type: "duplicates",
    severity: "warning",
    title: { key: "proactiveAgent.duplicates.title", args: [affectedIds.length] },
    body: { key: "proactiveAgent.duplicates.body", args: [groups.length] },
    affectedIds,
    actions: [
      { labelKey: "proactiveAgent.action.viewDuplicates", tool: "find_duplicates", args: {} },
      { labelKey: "proactiveAgent.action.markPending", tool: "update_model", args: { colorLabel: "yellow" } },
    ],
    surplus: groups.flatMap(([, ...duplicates]) => duplicates),
  };
}

/** Assets that were there before and may be the same. */
function findOlderOnes({ db, getModelById }: DetectionServices, assets: readonly ThinAssetRecord[]): ThinAssetRecord[] {
  // The plus keeps SQLite off the index on `deleted`: nearly all assets are live.
  return db
    .prepare<[string | null, string, number], string>(`
      SELECT id FROM models
      WHERE fileHash = ? AND +deleted = 0 AND id NOT IN (SELECT value FROM json_each(?))
      LIMIT ?
    `)
    .pluck()
    .all(assets[0]!.fileHash, JSON.stringify(assets.map(({ id }) => id)), MOST_OLDER_ONES)
    .map((id) => getModelById(id)!);
}

/** The stored hash is made of samples, so only the whole content proves that two assets are the same. */
async function groupByContent(
  { DIRS }: DetectionServices,
  assets: readonly ThinAssetRecord[],
): Promise<ThinAssetRecord[][]> {
  if (assets.length < 2) return [];
  const known: { asset: ThinAssetRecord; content: string }[] = [];
  for (const asset of assets) {
    const content = await readContent(DIRS, asset);
    if (content) known.push({ asset, content });
  }
  return [...groupBy(known, ({ content }) => content).values()]
    .map((group) => withoutOriginals(group.map(({ asset }) => asset)))
    .filter((group) => group.length > 1);
}

/** What was indexed in place and then copied is there once: whoever took the copy for too many would lose it. */
function withoutOriginals(group: ThinAssetRecord[]): ThinAssetRecord[] {
  const copies = group.filter(({ storageMode }) => storageMode !== "index");
  return copies.length > 0 ? copies : group;
}

/** The hashes of all its files; null when one can't be read, or there is none. */
async function readContent(dirs: DetectionServices["DIRS"], asset: ThinAssetRecord): Promise<string | null> {
  const hashes: string[] = [];
  for (const entry of asset.files) {
    const path = findFileToRead(dirs, asset, entry);
    const hash = path && (await hashLocalFileContent(path));
    if (!hash) return null;
    hashes.push(hash);
  }
  return hashes.sort().join() || null;
}
