import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, join, resolve, sep } from "node:path";
import { isWithin } from "../../files/contained-path.ts";
import { fingerprintLocalFile } from "../../files/local-file-identity.ts";
import { nameOnAnyDisk } from "../../files/name-spelling.ts";
import { type SourceEntry, sourcePath } from "./source-entries.ts";
import { statState } from "./source-health.ts";

export type MatchMethod = "hash" | "size" | "relative_path";

/** A place at which the sources of an asset may lie now. */
export interface FoundSource {
  /** The folder that would become the asset's. */
  root: string;
  /** The file that is taken for the asset's main one. */
  primaryPath: string;
  methods: MatchMethod[];
  matchedFiles: number;
  expectedFiles: number;
  score: number;
}

interface FolderScan {
  files: ScannedFile[];
  /** Whether the folder holds more than was looked at. */
  truncated: boolean;
}

interface ScannedFile {
  path: string;
  size: number;
}

const MAX_SCAN_FILES = 20_000;
const MAX_SCAN_DEPTH = 12;
const MAX_HASH_CANDIDATES = 250;

/** Lists the files of a folder, the shallower ones first, without following links. What can't be read is left out. */
export async function scanFolder(chosen: string): Promise<FolderScan> {
  const files: ScannedFile[] = [];
  const folders = [{ path: chosen, depth: 0 }];
  for (const { path: folder, depth } of folders) {
    for (const entry of await listFolder(folder)) {
      const path = join(folder, entry.name);
      if (entry.isDirectory() && depth < MAX_SCAN_DEPTH) folders.push({ path, depth: depth + 1 });
      if (!entry.isFile()) continue;
      const found = await statState(path);
      if (typeof found !== "string") files.push({ path, size: found.size });
      if (files.length === MAX_SCAN_FILES) return { files, truncated: true };
    }
  }
  return { files, truncated: false };
}

/** Finds the places at which the main source and perhaps the others lie, in the order of the scan. */
export async function findSources(
  { files }: FolderScan,
  chosen: string,
  sources: readonly SourceEntry[],
  fileHash: string | null,
): Promise<FoundSource[]> {
  const found: FoundSource[] = [];
  for (const file of likelyFiles(files, sources[0]!).slice(0, MAX_HASH_CANDIDATES)) {
    const root = relativeSuffixRoot(file.path, sources[0]!.relativePath, chosen);
    const methods = await matchingMethods(file, { root, size: sources[0]!.size, fileHash });
    if (!isIdentified(methods, fileHash)) continue;
    const place = { root: root ?? dirname(file.path), primaryPath: file.path };
    const counts = { matchedFiles: await countExpectedMatches(place, sources), expectedFiles: sources.length };
    found.push({ ...place, methods, ...counts, score: scoreOf(methods, counts) });
  }
  return found;
}

function listFolder(folder: string): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch(() => []);
}

/** Those of the same name come first: of an archive the size isn't known, and any file might be a renamed one. */
function likelyFiles(files: readonly ScannedFile[], primary: SourceEntry): ScannedFile[] {
  const hasName = ({ path }: ScannedFile) => nameOnAnyDisk(basename(path)) === nameOnAnyDisk(primary.name);
  const hasSize = ({ size }: ScannedFile) => primary.size === null || primary.size === size;
  return [...files.filter(hasName), ...files.filter((file) => !hasName(file) && hasSize(file))];
}

/** The folder from which the file lies where the asset expects it, when that isn't above the chosen one. */
function relativeSuffixRoot(path: string, relativePath: string, chosen: string): string | null {
  if (!nameOnAnyDisk(path).endsWith(nameOnAnyDisk(sep + relativePath))) return null;
  const root = relativePath.split(sep).reduce((above) => dirname(above), path);
  return isWithin(chosen, root) ? root : null;
}

async function matchingMethods(
  file: ScannedFile,
  expected: { root: string | null; size: number | null; fileHash: string | null },
): Promise<MatchMethod[]> {
  const { root, size, fileHash } = expected;
  const matches: Record<MatchMethod, boolean> = {
    hash: Boolean(fileHash) && (await fingerprintLocalFile(file.path)) === fileHash,
    size: size === null || size === file.size,
    relative_path: root !== null,
  };
  return (Object.keys(matches) as MatchMethod[]).filter((method) => matches[method]);
}

/** The content decides; without a known one, place and size must both agree. */
function isIdentified(methods: readonly MatchMethod[], fileHash: string | null): boolean {
  return fileHash ? methods.includes("hash") : methods.includes("relative_path") && methods.includes("size");
}

async function countExpectedMatches(
  { root, primaryPath }: Pick<FoundSource, "root" | "primaryPath">,
  sources: readonly SourceEntry[],
): Promise<number> {
  let count = 0;
  for (const [index, { relativePath, size }] of sources.entries()) {
    const path = index === 0 ? primaryPath : sourcePath(resolve(root), relativePath);
    const found = path ? await statState(path) : "missing";
    if (typeof found !== "string" && found.isFile() && (size === null || size === found.size)) count++;
  }
  return count;
}

const METHOD_SCORES: Record<MatchMethod, number> = { hash: 100, relative_path: 30, size: 10 };

function scoreOf(
  methods: readonly MatchMethod[],
  { matchedFiles, expectedFiles }: Pick<FoundSource, "matchedFiles" | "expectedFiles">,
): number {
  const forMethods = methods.reduce((score, method) => score + METHOD_SCORES[method], 0);
  return forMethods + Math.round((20 * matchedFiles) / expectedFiles);
}
