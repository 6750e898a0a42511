import { stat } from "node:fs/promises";
import { type Archive, openLargeArchive, type StreamedEntry } from "../files/archive-reader.ts";
import { createParseCache } from "../files/parse-cache.ts";

/** Holds the list of entries only; each content is read from the disk when it is asked for. */
export type CachedArchive = Archive<Promise<Buffer>, StreamedEntry>;

const ZIP_CACHE_MAX = 8;

const opened = createParseCache<CachedArchive>(ZIP_CACHE_MAX);
/** A detail panel sends its requests for one archive all at once: the first opens it for all. */
const opening = new Map<string, Promise<CachedArchive>>();

/** The archive at that path, opened anew when the file has changed since. */
export async function getCachedZip(zipPath: string): Promise<CachedArchive> {
  const { mtimeMs } = await stat(zipPath);
  return opened.get(zipPath, mtimeMs) ?? openOnce(zipPath, mtimeMs);
}

function openOnce(zipPath: string, mtimeMs: number): Promise<CachedArchive> {
  const key = `${mtimeMs} ${zipPath}`;
  const underWay = opening.get(key);
  if (underWay) return underWay;
  const archive = open(zipPath, mtimeMs).finally(() => opening.delete(key));
  opening.set(key, archive);
  return archive;
}

async function open(zipPath: string, mtimeMs: number): Promise<CachedArchive> {
  const archive = await openLargeArchive(zipPath);
  opened.set(zipPath, mtimeMs, archive);
  return archive;
}
