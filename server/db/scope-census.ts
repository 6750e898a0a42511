import type { Database } from "better-sqlite3";

/** A WHERE clause over `models`, with at least one condition, and its values. */
export interface Scope {
  where: string;
  params?: readonly unknown[];
}

export interface ScopeCensus {
  assets: number;
  /** The assets of each type and source, empty ones under the empty text. */
  assetTypes: Counts;
  sources: Counts;
  readonly files: FileCensus;
}

export interface FileCensus {
  rows: number;
  /** The assets that have at least one file of the format. */
  formats: Counts;
  states: Record<FileState, number>;
}

export type Counts = Map<string, number>;
export type FileState = "local" | "remote" | "none";
export type TakeCensus = (scope: Scope) => ScopeCensus;

/** Up to so many assets it is faster to look their files up than to read the files of all. */
const MAX_ASSETS_LOOKED_UP = 10_000;

/**
 * Counts what the assets of a scope are and which files they have. In a library of 100,000 assets, grouping and joining
 * in SQL reads every table many times over; here each is read once, a column as one JSON text, and matched in memory.
 * A scope that is asked for again isn't counted again, so a census taker serves one answer only.
 */
export function createCensusTaker(db: Database): TakeCensus {
  const taken = new Map<string, ScopeCensus>();
  return function takeCensus(scope) {
    const key = JSON.stringify([scope.where, scope.params]);
    const census = taken.get(key) ?? countAssets(db, scope);
    taken.set(key, census);
    return census;
  };
}

function countAssets(db: Database, { where, params = [] }: Scope): ScopeCensus {
  const [ids, assetTypes, sources] = db
    .prepare<unknown[], [string, string, string]>(`
      SELECT json_group_array(id), json_group_array(assetType), json_group_array(source)
      FROM models
      ${where}
    `)
    .raw()
    .get(...params) as [string, string, string];
  const assetIds: string[] = JSON.parse(ids);
  let files: FileCensus | undefined;
  return {
    assets: assetIds.length,
    assetTypes: countValues(JSON.parse(assetTypes)),
    sources: countValues(JSON.parse(sources)),
    get files() {
      files ??= countFiles(db, assetIds);
      return files;
    },
  };
}

function countValues(values: (string | null)[]): Counts {
  const counts: Counts = new Map();
  for (const value of values) add(counts, value ?? "", 1);
  return counts;
}

function countFiles(db: Database, assetIds: string[]): FileCensus {
  const { ownersByFormat, ownersOfLocalFiles } = readFileOwners(db, assetIds);
  const positions = new Map<string, number>();
  for (const id of assetIds) positions.set(id, positions.size);
  const isLocal = new Uint8Array(assetIds.length);
  const newestFormat = new Uint32Array(assetIds.length); // 0 while no file was met
  const formats: Counts = new Map();
  let rows = 0;

  ownersByFormat.forEach(([format, owners], index) => {
    let assets = 0;
    for (const owner of owners) {
      const position = positions.get(owner);
      if (position === undefined) continue;
      rows++;
      if (newestFormat[position] === index + 1) continue;
      newestFormat[position] = index + 1;
      assets++;
    }
    if (format) add(formats, format, assets);
  });
  for (const owner of ownersOfLocalFiles) {
    const position = positions.get(owner);
    if (position !== undefined) isLocal[position] = 1;
  }

  const withoutFiles = assetIds.filter((_, position) => newestFormat[position] === 0);
  for (const [format, assets] of countListedFormats(db, withoutFiles)) add(formats, format, assets);
  const local = isLocal.reduce((sum, value) => sum + value, 0);
  const none = withoutFiles.length;
  return { rows, formats, states: { local, remote: assetIds.length - local - none, none } };
}

/** The asset of every file, one entry a file; for a small scope only those of its own assets. */
function readFileOwners(db: Database, assetIds: string[]) {
  const isSmall = assetIds.length <= MAX_ASSETS_LOOKED_UP;
  const ofScope = isSmall ? "modelId IN (SELECT value FROM json_each(?))" : "TRUE";
  const params = isSmall ? [JSON.stringify(assetIds)] : [];
  const byFormat = db
    .prepare<string[], [string | null, string]>(`
      SELECT fileType, json_group_array(modelId)
      FROM model_files
      WHERE ${ofScope}
      GROUP BY fileType
    `)
    .raw()
    .all(...params) as [string | null, string][];
  // The plus keeps SQLite off the index on `downloaded`, which would fetch nearly all rows one by one.
  const local = db
    .prepare<string[], string>(`
      SELECT json_group_array(modelId)
      FROM model_files
      WHERE ${ofScope} AND +downloaded = 1 AND localName <> ''
    `)
    .pluck()
    .get(...params) as string;
  return {
    ownersByFormat: byFormat.map(([format, owners]) => [format, JSON.parse(owners) as string[]] as const),
    ownersOfLocalFiles: JSON.parse(local) as string[],
  };
}

/** Older assets and imports of addresses have no file rows; only their file list tells their formats. */
function countListedFormats(db: Database, assetIds: string[]): [string, number][] {
  if (assetIds.length === 0) return [];
  return db
    .prepare<[string], [string, number]>(`
      SELECT format.value, COUNT(*)
      FROM models, json_each(legacy_file_formats(models.files)) AS format
      WHERE models.id IN (SELECT value FROM json_each(?)) AND models.files <> '[]'
      GROUP BY format.value
    `)
    .raw()
    .all(JSON.stringify(assetIds)) as [string, number][];
}

function add(counts: Counts, value: string, count: number): void {
  if (count > 0) counts.set(value, (counts.get(value) ?? 0) + count);
}
