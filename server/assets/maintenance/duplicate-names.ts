import type { Database } from "better-sqlite3";
import { HAS_COPIES } from "../../db/asset-record.ts";
import { groupBy } from "../group-by.ts";

interface NamedAsset {
  id: string;
  name: string;
  hasCover: number;
  fileCount: number;
  hasCopies: number;
}

const COPY_NUMBER = /\(\d+\)$/;

/** The names that several live assets share, in whatever letters, and how many do. */
export function listSharedNames(db: Database): { name: string; n: number }[] {
  // The index alone tells which names occur twice; only their assets are looked up.
  return db
    .prepare<[], { name: string; n: number }>(`
      SELECT name, COUNT(*) AS n FROM models
      WHERE +deleted = 0 AND name COLLATE NOCASE IN (
        SELECT name FROM models GROUP BY name COLLATE NOCASE HAVING COUNT(*) > 1
      )
      GROUP BY name COLLATE NOCASE, ${HAS_COPIES}
      HAVING COUNT(*) > 1
    `)
    .all();
}

/** What counts as the same name, and which asset stays: the one with most in it, of equal ones the first. */
const KINDS = {
  duplicate: {
    order: "name",
    keyOf: exactKey,
    scoreOf: ({ hasCover, fileCount }: NamedAsset) => 2 * hasCover + fileCount,
  },
  /** These names may differ in the number of a copy or in a version. */
  "near-duplicate": {
    order: "rowid",
    keyOf: looseKey,
    scoreOf: ({ name, hasCover, fileCount }: NamedAsset) =>
      2 * fileCount + 3 * hasCover + (COPY_NUMBER.test(name.trim()) ? 0 : 5),
  },
} as const;

export type DuplicateKind = keyof typeof KINDS;

/** Of each name that several live assets have: the one that should stay, and the others. */
export function findDuplicateNames(db: Database, kind: DuplicateKind): { best: string; others: string[] }[] {
  const { order, keyOf, scoreOf } = KINDS[kind];
  return [...groupBy(listAssets(db, order), (asset) => `${asset.hasCopies} ${keyOf(asset)}`).values()]
    .filter((group) => group.length > 1)
    .map((group) => {
      const best = group.reduce((one, other) => (scoreOf(other) > scoreOf(one) ? other : one));
      return { best: best.id, others: group.filter((asset) => asset !== best).map(({ id }) => id) };
    });
}

function exactKey({ name }: NamedAsset): string {
  return name.trim().toLowerCase();
}

function looseKey(asset: NamedAsset): string {
  const key = asset.name
    .trimEnd()
    .replace(COPY_NUMBER, "")
    .trimEnd()
    .replace(/\sv\d+(\.\d+)?$/i, "")
    .replace(/[\s_-]+$/, "")
    .trim()
    .toLowerCase();
  // "(1)" and "(2)" have nothing in common but that nothing is left of them.
  return key || exactKey(asset);
}

function listAssets(db: Database, order: "name" | "rowid"): NamedAsset[] {
  return db
    .prepare<[], NamedAsset>(`
      SELECT id, name, COALESCE(cover, '') <> '' AS hasCover,
        CASE WHEN json_valid(files) THEN json_array_length(files) ELSE 0 END AS fileCount,
        ${HAS_COPIES} AS hasCopies
      FROM models
      WHERE deleted = 0
      ORDER BY ${order}
    `)
    .all();
}
