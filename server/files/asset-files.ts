import { existsSync } from "node:fs";
import { join, normalize, posix, relative, resolve, sep, win32 } from "node:path";
import { archiveOf } from "../../common/archive-address.ts";
import { containedPath, isReallyWithin } from "./contained-path.ts";
import { spellingsOf } from "./name-spelling.ts";

/**
 * Where the files of an asset lie. An asset has a managed folder (a name below the downloads folder), no folder (its
 * files lie in the downloads folder itself), or the user's own folder (an absolute path): then it was indexed in place.
 * `localName` in the asset's `files` is relative to its managed folder, in `model_files` always to the downloads
 * folder. Stored libraries mix the two, so what isn't at its own place is looked for at the other.
 */
export interface AssetPlace {
  folder?: string | null;
}

/** As much of an entry of `files` as tells its place. */
export interface FileEntry {
  name?: string | null;
  localName?: string | null;
  downloaded?: boolean | number | null;
  relativePath?: string | null;
  archivePath?: string | null;
}

/** A row of `model_files`. */
interface FileRow {
  localName?: string | null;
}

type Folders = { downloads: string };

/** False for an asset without a folder and for one that was indexed in place. */
export function isManagedFolder(folder: string | null | undefined): folder is string {
  return Boolean(folder) && !isInPlace(folder);
}

/** The file for those who only read: for an asset indexed in place, also the user's own. Null when it isn't there. */
export function findFileToRead(dirs: Folders, asset: AssetPlace, entry: FileEntry): string | null {
  return findOwnFile(dirs, asset, entry) ?? findSource(asset, entry);
}

/** The archive that an entry without a file of its own lies in, for those who only read. Null when it isn't there. */
export function findArchiveToRead(dirs: Folders, { folder }: AssetPlace, { archivePath }: FileEntry): string | null {
  if (!archivePath) return null;
  const path = resolve(archiveOf(archivePath));
  const homes = isInPlace(folder) ? [dirs.downloads, folder!] : [dirs.downloads];
  return homes.some((home) => isReallyWithin(home, path)) && existsSync(path) ? path : null;
}

/** The file for those who write, move or remove: never one of the user's own. Null when it isn't there. */
export function findOwnFile(dirs: Folders, asset: AssetPlace, entry: FileEntry): string | null {
  if (!entry.localName || (isInPlace(asset.folder) && !entry.downloaded)) return null;
  return firstExisting(dirs.downloads, placesOfEntry(asset, entry.localName));
}

/** The file of a row of `model_files`; the library owns all of them. Null when it isn't there. */
export function findFileOfRow(dirs: Folders, asset: AssetPlace, row: FileRow): string | null {
  return row.localName ? firstExisting(dirs.downloads, placesOfRow(asset, row.localName)) : null;
}

/** Where a file that is added to an asset goes, and what its entry and its row say then. */
export function placeNewFile(dirs: Folders, asset: AssetPlace, fileName: string) {
  const wanted = isManagedFolder(asset.folder) ? join(asset.folder, fileName) : fileName;
  // A second folder that only differs in its spelling from the asset's would be one with it on the next disk.
  const hasHome = (name: string) => existsSync(join(dirs.downloads, name.split(sep, 1)[0]!));
  const rowLocalName = spellingsOf(wanted).find(hasHome) ?? wanted;
  return { path: containedPath(dirs.downloads, rowLocalName), localName: fileName, rowLocalName };
}

/** The `localName` by which an entry of `files` names the file of a row. */
export function localNameInEntry({ folder }: AssetPlace, rowLocalName: string): string {
  if (!isManagedFolder(folder)) return rowLocalName;
  const inFolder = readingsOf(rowLocalName).map((name) => relative(folder, name));
  return inFolder.find((name) => !name.startsWith("..")) ?? rowLocalName;
}

/**
 * Answers for an entry of `files` the row of `model_files` that stands for the same file. What has no `localName` lies
 * nowhere, and has to be compared by its name.
 */
export function createRowFinder<Row extends FileRow>(asset: AssetPlace, rows: Iterable<Row>) {
  const atOwnPlace = new Map<string, Row>();
  const atOtherPlace = new Map<string, Row>();
  for (const row of rows) {
    if (!row.localName) continue;
    const { inFolder, inDownloads } = readPlaces(asset, row.localName, withCommonSpelling);
    note(atOwnPlace, inDownloads, row);
    note(atOtherPlace, inFolder, row);
  }
  return function findRow(entry: FileEntry): Row | undefined {
    if (!entry.localName) return undefined;
    const { inFolder, inDownloads } = readPlaces(asset, entry.localName, withCommonSpelling);
    const places = [...inFolder, ...inDownloads];
    const rowsThere = [atOwnPlace, atOtherPlace].flatMap((index) => places.map((place) => index.get(place)));
    return rowsThere.find((row) => row !== undefined);
  };

  /** What a name means as it stands goes before what it may mean besides. */
  function note(index: Map<string, Row>, [exact, ...others]: readonly string[], row: Row): void {
    index.set(exact!, row);
    for (const place of others) if (!index.has(place)) index.set(place, row);
  }
}

/**
 * Where a copy that the library keeps for an asset may lie, by its name alone: below the downloads folder, the likeliest
 * place first. Whether it is there is left open.
 */
export function placesOfEntry(asset: AssetPlace, localName: string): string[] {
  const { inFolder, inDownloads } = readPlaces(asset, localName);
  return [...new Set([...inFolder, ...inDownloads])];
}

/** The same for a row of `model_files`. */
export function placesOfRow(asset: AssetPlace, localName: string): string[] {
  const { inFolder, inDownloads } = readPlaces(asset, localName);
  return [...new Set([...inDownloads, ...inFolder])];
}

function readPlaces({ folder }: AssetPlace, localName: string, spell = spellingsOf) {
  const home = isManagedFolder(folder) ? folder : "";
  const placesOf = (name: string) => partedNames(name).flatMap((one) => spell(normalize(one)));
  return { inFolder: placesOf(join(home, localName)), inDownloads: placesOf(localName) };
}

/** As much as names need that are only compared with each other: an asset may have thousands. */
function withCommonSpelling(name: string): string[] {
  const common = name.normalize("NFC");
  return common === name ? [name] : [name, common];
}

/** What a stored name may mean here, the name as it stands first. */
function readingsOf(name: string): string[] {
  return partedNames(name).flatMap(spellingsOf);
}

/**
 * A library that comes from Windows names "parts\a.stl" what lies in the folder "parts". Elsewhere a file can also be called
 * just that.
 */
function partedNames(name: string): string[] {
  return sep === "/" && name.includes("\\") ? [name, name.replaceAll("\\", "/")] : [name];
}

function findSource({ folder }: AssetPlace, entry: FileEntry): string | null {
  const name = entry.relativePath || entry.name || entry.localName;
  if (!folder || !isInPlace(folder) || entry.downloaded || entry.archivePath || !name) return null;
  return firstExisting(folder, readingsOf(name));
}

/** The first of these places below a folder where there is something. */
export function firstExisting(root: string, places: readonly string[]): string | null {
  for (const place of places) {
    try {
      const path = containedPath(root, place);
      if (existsSync(path)) return path;
    } catch {
      // A stored name that leads out of its folder names no file of the asset.
    }
  }
  return null;
}

function isInPlace(folder: string | null | undefined): boolean {
  return Boolean(folder) && (posix.isAbsolute(folder!) || win32.isAbsolute(folder!));
}
