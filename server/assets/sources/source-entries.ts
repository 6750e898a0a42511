import path, { isAbsolute, resolve, sep, win32 } from "node:path";
import { archiveOf } from "../../../common/archive-address.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { type ModelRow, parseArr } from "../../db/asset-record.ts";
import { isWithin } from "../../files/contained-path.ts";
import { spellingIn } from "../../files/name-spelling.ts";

/** As much of an asset as tells where its sources lie. */
export type SourcedAsset = Pick<ModelRow, "folder" | "files">;

/** A file of the user's own that an asset refers to; all members of one archive share the archive. */
export interface SourceEntry {
  name: string;
  /** Relative to the asset's folder. */
  relativePath: string;
  /** Null when it was never known. */
  size: number | null;
}

const MAX_NAME_LENGTH = 240;

/** The files that should lie in the asset's folder; the first is its main one. */
export function sourceEntries(asset: SourcedAsset): SourceEntry[] {
  const sources = new Map<string, SourceEntry>();
  for (const [index, entry] of listEntries(asset).filter(isSource).entries()) {
    const relativePath = sourceRelativePath(asset, entry);
    if (relativePath && !sources.has(relativePath)) {
      sources.set(relativePath, { relativePath, ...describe(entry, index) });
    }
  }
  return [...sources.values()];
}

/** All entries of the asset, copies of the library's own included. */
export function listEntries({ files }: SourcedAsset): AssetFileEntry[] {
  return parseArr<AssetFileEntry>(files).filter((entry) => isPlainRecord(entry));
}

export function isSource(entry: AssetFileEntry): boolean {
  return !entry.downloaded;
}

export function sourceRelativePath({ folder }: Pick<SourcedAsset, "folder">, entry: AssetFileEntry): string | null {
  const home = folder?.trim();
  const { relative, resolve, isAbsolute } = pathsLike(home);
  const archive = entry.archivePath && home ? relative(resolve(home), archiveOf(entry.archivePath)) : null;
  return (archive && !isAbsolute(archive) && safeRelativePath(archive)) || ownRelativePath(entry);
}

/** How to read the paths of an asset: it may have been indexed on Windows, and the library moved since. */
function pathsLike(absolute: string | undefined): typeof win32 {
  return absolute && !isAbsolute(absolute) && win32.isAbsolute(absolute) ? win32 : path;
}

/** The path that the entry itself gives, whatever its archive. */
function ownRelativePath({ relativePath, name, localName }: AssetFileEntry): string | null {
  return safeRelativePath(relativePath || name || localName);
}

/** The path of a source, unless that lies outside of the asset's folder. */
export function sourcePath(folder: string, relativePath: string): string | null {
  const path = resolve(folder, spellingIn(folder, relativePath));
  return isWithin(folder, path) ? path : null;
}

function safeRelativePath(path: string | null | undefined): string | null {
  const segments = (path ?? "").replace(/^[\\/]+/, "").split(/[\\/]+/);
  const isUnsafe = segments.some((segment) => ["", ".", ".."].includes(segment));
  const safe = segments.join(sep);
  return isUnsafe || isAbsolute(safe) ? null : safe;
}

function describe(entry: AssetFileEntry, index: number): Omit<SourceEntry, "relativePath"> {
  const name = entry.archivePath
    ? pathsLike(entry.archivePath).basename(archiveOf(entry.archivePath))
    : entry.name || entry.localName || `File ${index + 1}`;
  const hasSize = !entry.archivePath && typeof entry.size === "number" && Number.isFinite(entry.size);
  return { name: name.slice(0, MAX_NAME_LENGTH), size: hasSize ? Math.max(0, entry.size!) : null };
}
