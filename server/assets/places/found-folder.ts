import { type ModelRow, tryParse } from "../../db/asset-record.ts";

/**
 * An asset whose files were found again elsewhere has the folder in which they lay, with whatever else is in there: that
 * folder must never go with the asset. Its `sync_state` tells so only until the next change of that state, its
 * `metaSourceMap` for good.
 */
const FOUND = "reanchor";

export function hasFoundFolder({ sync_state, metaSourceMap }: Pick<ModelRow, "sync_state" | "metaSourceMap">): boolean {
  const sources = tryParse<{ folder?: unknown } | null>(metaSourceMap, null);
  return sync_state === "reanchored" || sources?.folder === FOUND;
}

/** The `metaSourceMap` of an asset whose folder was found. */
export function noteFoundFolder(metaSourceMap: string | null): string {
  return JSON.stringify({ ...tryParse<object>(metaSourceMap, {}), folder: FOUND });
}
