import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { hashLocalFileContent } from "../../files/local-file-identity.ts";

/** The paths of all files that have a content, by its SHA-256. */
type ContentIndex = ReadonlyMap<string, readonly string[]>;

const MAX_HASHED_BYTES = 500 * 1024 * 1024;

/** One after the other, small files would take as many turns of a busy event loop as they have steps. */
const FILES_AT_ONCE = 16;

/** Reads the wanted files below a folder, the shallower ones first. What can't be read is left out. */
export async function indexContent(
  root: string,
  isWanted: (path: string) => boolean,
  signal?: AbortSignal,
): Promise<ContentIndex> {
  const index = new Map<string, string[]>();
  const paths = (await listFiles(root)).filter(isWanted);
  for (let start = 0; start < paths.length; start += FILES_AT_ONCE) {
    signal?.throwIfAborted();
    const batch = paths.slice(start, start + FILES_AT_ONCE);
    const hashes = await Promise.all(batch.map(hashContent));
    for (const [place, hash] of hashes.entries()) if (hash) addPath(hash, batch[place]!);
  }
  return index;

  function addPath(hash: string, path: string): void {
    const known = index.get(hash);
    if (known) known.push(path);
    else index.set(hash, [path]);
  }
}

async function listFiles(root: string): Promise<string[]> {
  const folders = [root];
  const files: string[] = [];
  for (const folder of folders) {
    for (const entry of await listFolder(folder)) {
      // Imports write under hidden names until they are done.
      if (entry.name.startsWith(".")) continue;
      if (entry.isDirectory()) folders.push(join(folder, entry.name));
      else if (entry.isFile()) files.push(join(folder, entry.name));
    }
  }
  return files;
}

function listFolder(folder: string): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch(() => []);
}

async function hashContent(path: string): Promise<string | null> {
  const sizeBytes = await stat(path).then(
    ({ size }) => size,
    () => 0,
  );
  return sizeBytes > 0 && sizeBytes <= MAX_HASHED_BYTES ? hashLocalFileContent(path) : null;
}
