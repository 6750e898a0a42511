import { dirname, resolve } from "node:path";
import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import { isManagedFolder } from "../../files/asset-files.ts";
import { leadsInto, nameOnAnyDisk, spellingsOf } from "../../files/name-spelling.ts";
import type { OwnedTarget } from "../../files/owned-path-operations.ts";
import { groupBy } from "../group-by.ts";
import {
  type LibraryFolders,
  pathOfPlace,
  pathOfRow,
  readEntries,
  readPictureNames,
  usedFiles,
} from "./asset-places.ts";

/**
 * Finds which assets use the given places, by their paths, those in the trash included: a file is used by whoever lists
 * it, a folder (what would go recursively) by whoever has it, one above or below it, or a file in it. Names may be written in
 * different ways, as long as they lead to the same file. Goes through the whole library unless told among whom to look:
 * `withPlaceUsers` does so beside the event loop.
 */
export function findPlaceUsers(
  { db, DIRS }: { db: Database; DIRS: LibraryFolders },
  places: readonly OwnedTarget[],
  among?: readonly string[],
): Map<string, Set<string>> {
  const users = new Map(places.map((place) => [pathOfPlace(place), new Set<string>()]));
  if (places.length === 0) return users;
  const placesByName = groupBy(users.keys(), nameOnAnyDisk);
  const shortest = [...placesByName.keys()].reduce((length, name) => Math.min(length, name.length), Infinity);
  const foldersBelow = groupByFoldersAbove(places.filter((place) => place.recursive).map(pathOfPlace));
  const words = [...new Set(places.map(({ name }) => firstPart(name)))];
  const firstParts = [...words, ".", ".."];
  const commonParts = new Set(firstParts.map(nameOnAnyDisk));

  for (const asset of findCandidates(db, DIRS, words, among)) {
    // Nearly all assets are told apart by the first part of their names; only the rest is worth an exact look.
    if (!usesOne(DIRS, asset, commonParts)) continue;
    if (asset.folder) noteFolder(resolve(DIRS.downloads, asset.folder), asset.id);
    for (const path of usedFiles(DIRS, asset, (path) => placesLikelyAround(path).length > 0)) noteUse(path, asset.id);
  }
  // Older versions of a file have a row only.
  for (const { modelId, localName } of findFileRows(db, firstParts, among)) {
    noteUse(pathOfRow(DIRS, localName), modelId);
  }
  return users;

  function noteUse(path: string, id: string): void {
    for (const place of placesLikelyAround(path)) if (leadsInto(place, path)) users.get(place)!.add(id);
  }

  /** Those of the given places that the path names or lies in, on some disk. */
  function placesLikelyAround(path: string): string[] {
    const found: string[] = [];
    for (let name = nameOnAnyDisk(path); name.length >= shortest; name = dirname(name)) {
      found.push(...(placesByName.get(name) ?? []));
      if (name === dirname(name)) break;
    }
    return found;
  }

  function noteFolder(path: string, id: string): void {
    noteUse(path, id);
    for (const folder of foldersBelow.get(nameOnAnyDisk(path)) ?? []) {
      if (leadsInto(path, folder)) users.get(folder)!.add(id);
    }
  }
}

type UsedPlaces = Pick<ModelRow, "id" | "folder" | "cover" | "images" | "files">;

const firstPart = (name: string) => name.split(/[\\/]/, 1)[0]!;

function groupByFoldersAbove(folders: readonly string[]): Map<string, string[]> {
  const groups = new Map<string, string[]>();
  for (const folder of folders) {
    for (let above = dirname(nameOnAnyDisk(folder)); ; above = dirname(above)) {
      const group = groups.get(above);
      if (group) group.push(folder);
      else groups.set(above, [folder]);
      if (above === dirname(above)) break;
    }
  }
  return groups;
}

/** The database finds a few words in all assets ten times faster than we do. */
const MAX_WORDS = 8;

function findCandidates(
  db: Database,
  { downloads }: LibraryFolders,
  words: string[],
  among?: readonly string[],
): Iterable<UsedPlaces> {
  // The lists are JSON: in them, some signs look different.
  const isSearchable = words.length <= MAX_WORDS && words.every((word) => JSON.stringify(word) === `"${word}"`);
  return db
    .prepare<object, UsedPlaces>(`
      SELECT id, folder, cover, images, files FROM models
      WHERE ${isAmong("id", among)} AND (
        NOT @isSearchable OR folder LIKE '.%' OR instr(@downloads, folder) = 1 OR EXISTS (
          SELECT 1 FROM json_each(@words)
          WHERE files LIKE value OR folder LIKE value OR cover LIKE value OR images LIKE value
        )
      )
    `)
    .iterate({
      isSearchable: Number(isSearchable),
      downloads,
      words: JSON.stringify(words.map(toPattern)),
      among: JSON.stringify(among),
    });
}

/** The database knows upper and lower case of plain letters only, and of the others each has several spellings. */
function toPattern(word: string): string {
  return `%${word.normalize("NFC").replace(/[^ -~]+/g, "%")}%`;
}

/** Whether one of the names that an asset uses, as it lies below a folder of the library, begins in such a way. */
function usesOne({ downloads }: LibraryFolders, asset: UsedPlaces, commonParts: ReadonlySet<string>): boolean {
  const isMet = (name: unknown) => typeof name === "string" && commonParts.has(nameOnAnyDisk(firstPart(name)));
  return (
    isMet(nameOfFolder(downloads, asset.folder ?? "")) ||
    isMet(asset.cover) ||
    readPictureNames(asset.images).some(isMet) ||
    readEntries(asset.files).some(
      ({ localName, archivePath }) =>
        isMet(localName) || (archivePath && isMet(nameOfArchive(downloads, String(archivePath)))),
    )
  );
}

function nameOfArchive(downloads: string, archivePath: string): string | null {
  return archivePath.startsWith(downloads) ? archivePath.slice(downloads.length + 1) : null;
}

/** A folder of the user's own only matters when it lies around the downloads folder or in it. */
function nameOfFolder(downloads: string, folder: string): string {
  const isAround = folder !== "" && (folder.startsWith(downloads) || downloads.startsWith(folder));
  if (isManagedFolder(folder)) return folder;
  return isAround ? "." : "";
}

function findFileRows(db: Database, firstParts: readonly string[], among?: readonly string[]) {
  return db
    .prepare<object, { modelId: string; localName: string }>(String.raw`
      SELECT modelId, localName FROM model_files
      WHERE ${isAmong("modelId", among)} AND localName <> ''
        AND substr(localName, 1, instr(replace(localName, '\', '/') || '/', '/') - 1) COLLATE NOCASE
          IN (SELECT value FROM json_each(@firstParts))
    `)
    .all({ firstParts: JSON.stringify(firstParts.flatMap(spellingsOf)), among: JSON.stringify(among) });
}

/** A condition of its own for each case: the database can't use an index for one that serves both. */
function isAmong(column: "id" | "modelId", among: readonly string[] | undefined): string {
  return among ? `${column} IN (SELECT value FROM json_each(@among))` : "@among IS NULL";
}
