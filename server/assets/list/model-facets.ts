import type { Database } from "better-sqlite3";
import type { FacetValue, LibraryFacets } from "../../../common/library-figures.ts";
import type { Counts } from "./census.ts";
import { createCensusTaker, type Scope } from "./scope-census.ts";

export type FacetScopes = Record<keyof LibraryFacets, Scope>;

/** One WHERE clause may serve all four facets, or each has a scope of its own. */
export function readModelFacets(
  db: Database,
  scopeOrWhere: Partial<FacetScopes> | string,
  params: readonly unknown[] = [],
  takeCensus = createCensusTaker(db),
): LibraryFacets {
  const censusFor = (facet: keyof LibraryFacets) => {
    const scope = typeof scopeOrWhere === "string" ? { where: scopeOrWhere, params } : scopeOrWhere[facet];
    if (!scope) throw new Error(`Missing facet scope: ${facet}`);
    return takeCensus(scope);
  };
  const { local, remote, none } = censusFor("fileStates").files().states;
  return {
    assetTypes: toEntries(censusFor("assetTypes").assetTypes, "other"),
    fileFormats: toEntries(censusFor("fileFormats").files().formats),
    fileStates: [
      { value: "local", count: local },
      { value: "remote", count: remote },
      { value: "none", count: none },
    ],
    sources: toEntries(censusFor("sources").sources, "unknown"),
  };
}

/** The largest first; assets without a value count under the given name. */
function toEntries(counts: Counts, nameOfEmpty = ""): FacetValue[] {
  const named = new Map(counts);
  const empty = named.get("");
  if (empty) {
    named.delete("");
    named.set(nameOfEmpty, (named.get(nameOfEmpty) ?? 0) + empty);
  }
  return [...named]
    .map(([value, count]) => ({ value, count }))
    .sort((a, b) => b.count - a.count || Buffer.compare(Buffer.from(a.value), Buffer.from(b.value)));
}
