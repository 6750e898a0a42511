import type { Database } from "better-sqlite3";
import { addCount, type Census, type Counts, type FileCensus, once, subtractCensus } from "./census.ts";
import { countLibrary } from "./library-census.ts";
import { countListedFormats } from "./model-filter-query.ts";

/** Some assets of the library. */
export interface Scope {
  /** A WHERE clause over `models`, with at least one condition. */
  where: string;
  params?: readonly unknown[];
  /** The assets outside of the scope, where that is known to be few: then only they are counted one by one. */
  allBut?: Scope;
}

type TakeCensus = (scope: Scope) => Census;

/** Up to this share of the library's assets it is faster to look their files up than to read the files of all. */
const MAX_SHARE_LOOKED_UP = 1 / 4;

/** Counts scopes for one answer; one that is asked for again isn't counted again. */
export function createCensusTaker(db: Database): TakeCensus {
  const taken = new Map<string, Census>();
  return function takeCensus(scope) {
    const key = JSON.stringify([scope.where, scope.params]);
    const census = taken.get(key) ?? countScope(db, scope);
    taken.set(key, census);
    return census;
  };
}

/**
 * Grouping and joining 100,000 assets in SQL reads every table many times over. Here each is read once, a column as one
 * JSON text, and matched in memory.
 */
function countScope(db: Database, { where, params = [], allBut }: Scope): Census {
  if (allBut) return subtractCensus(countLibrary(db), countScope(db, allBut));
  const [ids, assetTypes, sources] = db
    .prepare<unknown[], [string, string, string]>(`
      SELECT json_group_array(id), json_group_array(assetType), json_group_array(source)
      FROM models
      ${where}
    `)
    .raw()
    .get(...params) as [string, string, string];
  const typeOfEach: (string | null)[] = JSON.parse(assetTypes);
  return {
    assets: typeOfEach.length,
    assetTypes: countValues(typeOfEach),
    sources: countValues(JSON.parse(sources)),
    files: once(() => countFiles(db, JSON.parse(ids))),
  };
}

function countValues(values: (string | null)[]): Counts {
  const counts: Counts = new Map();
  for (const value of values) addCount(counts, value ?? "", 1);
  return counts;
}

function countFiles(db: Database, assetIds: string[]): FileCensus {
  const files = readFiles(db, assetIds);
  const positions = new Map<string, number>();
  for (const id of assetIds) positions.set(id, positions.size);
  const states = new Uint8Array(assetIds.length); // 0: no file, 1: only remote ones, 2: a local one
  const assetsByFormat = new Map<string, Uint8Array>(); // 1 at the position of each asset that has the format
  let rows = 0;
  let owner: string | undefined;
  let position: number | undefined;

  for (let index = 0; index < files.owners.length; index++) {
    // The files of an asset mostly lie side by side, and looking its id up is what takes the time.
    if (files.owners[index] !== owner) {
      owner = files.owners[index]!;
      position = positions.get(owner);
    }
    if (position === undefined) continue;
    rows++;
    states[position] = Math.max(states[position]!, files.localMarks[index] === "1" ? 2 : 1);
    const format = files.formats[index] ?? "";
    const assets = assetsByFormat.get(format) ?? new Uint8Array(assetIds.length);
    assets[position] = 1;
    assetsByFormat.set(format, assets);
  }

  assetsByFormat.delete("");
  const formats: Counts = new Map([...assetsByFormat].map(([format, assets]) => [format, occurrences(assets, 1)]));
  const withoutFiles = assetIds.filter((_, index) => states[index] === 0);
  for (const [format, count] of countListedFormats(db, withoutFiles)) addCount(formats, format, count);
  const [none, remote, local] = [withoutFiles.length, occurrences(states, 1), occurrences(states, 2)];
  return { rows, formats, states: { local, remote, none } };
}

/** One entry a file in each column; for a small scope only the files of its own assets. */
function readFiles(db: Database, assetIds: string[]) {
  const library = db.prepare<[], number>("SELECT COUNT(*) FROM models").pluck().get()!;
  const isSmall = assetIds.length <= library * MAX_SHARE_LOOKED_UP;
  const [owners, formats, localMarks] = db
    .prepare<string[], [string, string, string | null]>(`
      SELECT
        json_group_array(modelId),
        json_group_array(fileType),
        group_concat((downloaded = 1 AND localName <> '') IS TRUE, '')
      FROM model_files
      ${isSmall ? "WHERE modelId IN (SELECT value FROM json_each(?))" : ""}
    `)
    .raw()
    .get(...(isSmall ? [JSON.stringify(assetIds)] : [])) as [string, string, string | null];
  return {
    owners: JSON.parse(owners) as string[],
    formats: JSON.parse(formats) as (string | null)[],
    localMarks: localMarks ?? "",
  };
}

function occurrences(values: Uint8Array, wanted: number): number {
  let found = 0;
  for (const value of values) if (value === wanted) found++;
  return found;
}
