import { lstat } from "node:fs/promises";
import { extname } from "node:path";
import { openLargeArchive, type StreamedEntry } from "../../files/archive-reader.ts";
import { type ValidatedZipEntry, validateZipArchive } from "../../files/archive-safety.ts";
import { isDeviceName } from "../../files/device-name.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { hashLocalFileContent } from "../../files/local-file-identity.ts";
import { detectRemoteImageFormat } from "../../formats/file-signatures.ts";
import {
  ASSET_IMPORT_MAX_FILE_BYTES,
  ASSET_IMPORT_MAX_FILES,
  ASSET_IMPORT_MAX_TOTAL_BYTES,
} from "../upload/asset-import-request.ts";
import { MODEL_EXTENSIONS } from "./download-names.ts";

export interface BrowserArchiveInspection {
  /** Every model and at most one cover picture, in the archive's order. */
  files: { name: string; data: Buffer }[];
  /** Of all files, also of those that are left out. */
  expandedBytes: number;
  primaryModelName: string;
  /** The digest of the whole archive. */
  archiveSha256: string;
}

type Entry = ValidatedZipEntry<StreamedEntry>;

export const BROWSER_ARCHIVE_MAX_BYTES = 50 * 1024 * 1024;
const MAX_ENTRIES = 2000;
const MAX_COVER_BYTES = 8 * 1024 * 1024;

/** Names that not every disk takes, or takes for something else. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they belong in no name
const UNUSABLE_NAME = /[<>:"|?*\u0000-\u001f]|[. ]$/;
const NESTED_ARCHIVE = /\.(?:zip|7z|rar|tar|gz|bz2|xz|tgz)$/i;
const REGULAR_FILE = 0x8000;
const DIRECTORY = 0x4000;
const COVER_FORMATS: Readonly<Record<string, string>> = {
  ".png": "png",
  ".jpg": "jpg",
  ".jpeg": "jpg",
  ".webp": "webp",
};

const invalidArchive = () =>
  Object.assign(new Error("Browser archive is invalid or exceeds supported limits."), {
    code: "BROWSER_ARCHIVE_INVALID",
  });

/** The models of a downloaded ZIP archive. One bad entry refuses the whole, and the archive itself is never changed. */
export async function readBrowserDownloadArchive(path: string): Promise<BrowserArchiveInspection> {
  const before = await lstat(path);
  refuseUnless(before.isFile() && before.size <= BROWSER_ARCHIVE_MAX_BYTES);
  const archiveSha256 = await hashLocalFileContent(path);
  const inspection = await inspectBrowserDownloadArchive(path);
  const after = await lstat(path);
  // Its number tells nothing: exFAT and FAT give a file another one once the system has forgotten it.
  const isUnchanged = (["dev", "size", "mtimeMs"] as const).every((fact) => before[fact] === after[fact]);
  refuseUnless(isUnchanged && archiveSha256 !== null);
  return { ...inspection, archiveSha256: archiveSha256! };
}

async function inspectBrowserDownloadArchive(path: string): Promise<Omit<BrowserArchiveInspection, "archiveSha256">> {
  const { entries } = validateZipArchive(await openLargeArchive(path), {
    maxEntries: MAX_ENTRIES,
    maxEntryBytes: ASSET_IMPORT_MAX_FILE_BYTES,
    maxTotalBytes: ASSET_IMPORT_MAX_TOTAL_BYTES,
  });
  refuseUnless(entries.every(isAcceptable) && arePlacesDistinct(entries));
  const models = new Set(entries.filter(isModel));
  refuseUnless(models.size > 0 && models.size <= ASSET_IMPORT_MAX_FILES);

  const files: BrowserArchiveInspection["files"] = [];
  let expandedBytes = 0;
  let mayHaveCover = models.size < ASSET_IMPORT_MAX_FILES;
  // What isn't kept is read as well: whatever is damaged or lies about its size refuses the archive.
  for (const entry of entries) {
    if (entry.directory) continue;
    const data = await entry.entry.read(ASSET_IMPORT_MAX_FILE_BYTES);
    refuseUnless(data.length === entry.expandedBytes);
    expandedBytes += data.length;
    const isCover = mayHaveCover && !models.has(entry) && isCoverPicture(entry.name, data);
    if (isCover) mayHaveCover = false;
    if (isCover || models.has(entry)) files.push({ name: entry.name, data });
  }
  const [primaryModel] = models;
  return { files, expandedBytes, primaryModelName: primaryModel!.name };
}

function refuseUnless(condition: boolean): void {
  if (!condition) throw invalidArchive();
}

function isAcceptable({ name, directory, expandedBytes, entry: { unixFileType } }: Entry): boolean {
  const isPlain = unixFileType === 0 || unixFileType === REGULAR_FILE || (directory && unixFileType === DIRECTORY);
  return (
    isPlain &&
    !(directory && expandedBytes > 0) &&
    !NESTED_ARCHIVE.test(name) &&
    !name.split("/").some((part) => UNUSABLE_NAME.test(part) || isDeviceName(part))
  );
}

/** No two entries have names that some disk takes for the same, and none lies below a file. */
function arePlacesDistinct(entries: readonly Entry[]): boolean {
  const isDirectory = new Map(entries.map(({ name, directory }) => [name.toLowerCase(), directory]));
  if (isDirectory.size < entries.length) return false;
  return [...isDirectory.keys()].every((name) => foldersOf(name).every((folder) => isDirectory.get(folder) !== false));
}

function foldersOf(name: string): string[] {
  const parts = name.split("/");
  return parts.slice(1).map((_, index) => parts.slice(0, index + 1).join("/"));
}

function isModel({ name, directory }: Entry): boolean {
  return !directory && MODEL_EXTENSIONS.has(extname(name).toLowerCase()) && !isIgnorableImportPath(name);
}

function isCoverPicture(name: string, data: Buffer): boolean {
  const isHidden = name.split("/").some((part) => part.startsWith(".")) || isIgnorableImportPath(name);
  return !isHidden && data.length <= MAX_COVER_BYTES && isCoverImage(data, extname(name).toLowerCase());
}

/** Whether the bytes are what the name says. */
function isCoverImage(data: Buffer, extension: string): boolean {
  return Object.hasOwn(COVER_FORMATS, extension) && COVER_FORMATS[extension] === detectRemoteImageFormat(data);
}
