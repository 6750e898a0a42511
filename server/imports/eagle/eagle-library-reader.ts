import type { Dirent } from "node:fs";
import { lstat, readdir, readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { isPlainRecord, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { MAX_ITEMS } from "../../../common/import-contracts.ts";
import { realPathOf } from "../../files/contained-path.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { sortInTurns } from "../folder/sort-in-turns.ts";
import { classifyEagleLibraryPath } from "./eagle-library-recognition.ts";
import { eagleText, safeEagleExtension } from "./eagle-texts.ts";

/** An item of an Eagle library. One that can't be imported says why by its code. */
export type EagleEntry = {
  /** The name of the item's folder, without ".info". */
  entryId: string;
  /** What Eagle knows of the item. */
  metadata: UnknownRecord;
} & ({ errorCode: EagleEntryError } | ({ errorCode: null } & EagleMedia));

export interface EagleMedia {
  mediaPath: string;
  mediaName: string;
  /** In small letters and without the dot. */
  extension: string;
  size: number;
}

type EagleEntryError = "EAGLE_LIBRARY_INVALID" | "EAGLE_METADATA_INVALID" | "EAGLE_MEDIA_MISSING";

export interface EagleLibrary {
  libraryPath: string;
  entries: EagleEntry[];
}

const ENTRY_FOLDER = /\.info$/i;
const METADATA_FILE = "metadata.json";
const ENTRIES_AT_ONCE = 16;

const collator = new Intl.Collator();

const noFolder = (code: string) => new Failure(400, "Select an existing folder to import.", { code });
const noEagleLibrary = () =>
  new Failure(400, "This folder is not an Eagle Library.", { code: "EAGLE_LIBRARY_NOT_DETECTED" });
const emptyLibrary = () =>
  new Failure(422, "This Eagle Library does not contain importable items.", { code: "EAGLE_LIBRARY_EMPTY" });
const libraryTooLarge = () =>
  new Failure(422, "This Eagle Library contains more than 10,000 items. Import it in smaller libraries.", {
    code: "EAGLE_LIBRARY_TOO_LARGE",
  });
const unreadable = (code: "EAGLE_LIBRARY_NOT_FOUND" | "EAGLE_LIBRARY_IMAGES_MISSING" | "EAGLE_LIBRARY_INVALID") =>
  new Failure(400, "The Eagle Library could not be read.", { code });

/** Reads the library at a path that the user has chosen. Nothing in it is ever changed. */
export async function openEagleLibrary(path: unknown): Promise<EagleLibrary> {
  const chosen = await classifyEagleLibraryPath(path);
  if (chosen.kind === "invalid") throw noFolder(chosen.code);
  if (chosen.kind === "folder") throw noEagleLibrary();
  return readEagleLibraryEntries(chosen.absolutePath);
}

/**
 * Lists the items in the order of their folders' names. Links are followed nowhere below the library's own folder, so
 * that nothing from outside of it gets in.
 */
async function readEagleLibraryEntries(absolutePath: string): Promise<EagleLibrary> {
  const libraryPath = findLibrary(absolutePath);
  const imagesFolder = join(libraryPath, "images");
  const images = await lstat(imagesFolder).catch(() => null);
  if (!images?.isDirectory()) throw unreadable("EAGLE_LIBRARY_IMAGES_MISSING");
  const names = await listEntryFolders(imagesFolder);
  if (names.length === 0) throw emptyLibrary();
  if (names.length > MAX_ITEMS) throw libraryTooLarge();
  const entries: EagleEntry[] = [];
  for (let start = 0; start < names.length; start += ENTRIES_AT_ONCE) {
    const batch = names.slice(start, start + ENTRIES_AT_ONCE);
    entries.push(...(await Promise.all(batch.map((name) => readEntry(join(imagesFolder, name), entryIdOf(name))))));
  }
  return { libraryPath, entries };
}

function findLibrary(path: string): string {
  try {
    return realPathOf(path);
  } catch {
    throw unreadable("EAGLE_LIBRARY_NOT_FOUND");
  }
}

async function listEntryFolders(imagesFolder: string): Promise<string[]> {
  const found = await readdir(imagesFolder, { withFileTypes: true }).catch(() => null);
  if (!found) throw unreadable("EAGLE_LIBRARY_INVALID");
  const folders = found.filter((entry) => entry.isDirectory() && ENTRY_FOLDER.test(entry.name));
  return sortInTurns(
    folders.map(({ name }) => name),
    collator.compare,
  );
}

function entryIdOf(folderName: string): string {
  return folderName.replace(ENTRY_FOLDER, "");
}

async function readEntry(folder: string, entryId: string): Promise<EagleEntry> {
  let metadata: UnknownRecord = { id: entryId };
  try {
    const files = (await readdir(folder, { withFileTypes: true })).filter((entry) => entry.isFile());
    const known = files.some(({ name }) => name === METADATA_FILE) ? await readMetadata(folder) : null;
    if (!known) return { entryId, metadata, errorCode: "EAGLE_METADATA_INVALID" };
    metadata = known;
    const media = findEagleMedia(files, entryId, metadata);
    if (!media) return { entryId, metadata, errorCode: "EAGLE_MEDIA_MISSING" };
    const mediaPath = join(folder, media.mediaName);
    const { size } = await lstat(mediaPath);
    return { entryId, metadata, errorCode: null, ...media, mediaPath, size };
  } catch {
    return { entryId, metadata, errorCode: "EAGLE_LIBRARY_INVALID" };
  }
}

/** Null for what is no JSON object. */
async function readMetadata(folder: string): Promise<UnknownRecord | null> {
  const text = await readFile(join(folder, METADATA_FILE), "utf8");
  try {
    const metadata: unknown = JSON.parse(text.replace(/^\ufeff/, ""));
    return isPlainRecord(metadata) ? metadata : null;
  } catch {
    return null;
  }
}

/**
 * Picks the item's own file. Eagle keeps a small picture beside it, which never stands in for it: "Lamp.png" has a
 * "Lamp_thumbnail.png", and comes before that in the order of the names.
 */
function findEagleMedia(
  files: readonly Dirent[],
  entryId: string,
  metadata: UnknownRecord,
): Pick<EagleMedia, "mediaName" | "extension"> | null {
  const expected = safeEagleExtension(metadata.ext);
  const thumbnail = `${eagleText(metadata.name)}_thumbnail.png`;
  const candidates = files
    .map(({ name }) => ({ mediaName: name, extension: safeEagleExtension(extname(name)) }))
    .filter(({ mediaName }) => ![METADATA_FILE, thumbnail].includes(mediaName) && !isIgnorableImportPath(mediaName))
    .filter((file): file is Pick<EagleMedia, "mediaName" | "extension"> => file.extension !== null)
    .filter(({ extension }) => expected === null || extension === expected)
    .sort((one, other) => (one.mediaName < other.mediaName ? -1 : 1));
  const ownName = `${entryId}.${expected}`.toLowerCase();
  return candidates.find(({ mediaName }) => mediaName.toLowerCase() === ownName) ?? candidates[0] ?? null;
}
