import { tryParse } from "../../db/asset-record.ts";

/**
 * An asset that was found again elsewhere shares its folder with whatever else lies there, so a purge must not remove
 * that folder. Its `sync_state` says so only until the next time that its disk is away; its `metaSourceMap` keeps it.
 */
const FOUND = "reanchor";

export function noteFoundFolder(metaSourceMap: string | null): string {
  return JSON.stringify({ ...tryParse<object>(metaSourceMap, {}), folder: FOUND });
}

export function hasFoundFolder(metaSourceMap: string | null): boolean {
  return tryParse<{ folder?: unknown } | null>(metaSourceMap, null)?.folder === FOUND;
}
