import { join, resolve } from "node:path";
import { archiveOf } from "../../../common/archive-address.ts";
import { isPlainRecord } from "../../../common/exact-record.ts";
import type { ManagedFolders } from "../../core/managed-folders.ts";
import { type ModelRow, parseArr } from "../../db/asset-record.ts";
import { type FileEntry, isManagedFolder, placesOfEntry, placesOfRow } from "../../files/asset-files.ts";
import { firstThere, spellingIn } from "../../files/name-spelling.ts";
import type { OwnedTarget } from "../../files/owned-path-operations.ts";
import { hasFoundFolder } from "./found-folder.ts";

export type LibraryFolders = Pick<ManagedFolders, "downloads" | "covers" | "images">;

/** The folder that was made for an asset, and may go with it when nobody else uses it. */
export function placeOfFolder(
  { downloads }: LibraryFolders,
  { folder, ...asset }: Pick<ModelRow, "folder" | "sync_state" | "metaSourceMap">,
): OwnedTarget | null {
  if (!isManagedFolder(folder) || hasFoundFolder(asset)) return null;
  return asItLies({ root: downloads, name: folder, recursive: true });
}

/** The same place by the spelling under which it lies on the disk. */
export function asItLies<Place extends OwnedTarget>(place: Place): Place {
  return { ...place, name: spellingIn(place.root, place.name) };
}

/** The copies that the library keeps for an asset; never the user's own files. */
export function placesOfCopies(
  { downloads }: LibraryFolders,
  asset: Pick<ModelRow, "folder" | "files">,
  rowLocalNames: readonly string[],
): OwnedTarget[] {
  const copies = readEntries(asset.files).filter((entry) => entry.localName && !isUsersOwn(asset, entry));
  const names = new Set([
    ...copies.map(({ localName }) => firstThere(downloads, placesOfEntry(asset, String(localName)))),
    ...rowLocalNames.map((localName) => firstThere(downloads, placesOfRow(asset, localName))),
  ]);
  return [...names].map((name) => ({ root: downloads, name }));
}

/** Where the images and the cover of an asset lie: in its folder, or in the folders for pictures. */
export function placesOfPictures(
  { downloads, covers, images }: LibraryFolders,
  { folder, cover, ...asset }: Pick<ModelRow, "folder" | "cover"> & Partial<Pick<ModelRow, "images">>,
): OwnedTarget[] {
  const home = isManagedFolder(folder) ? folder : null;
  const placeOf = (name: string, isInHome: boolean, root: string) =>
    asItLies(home && isInHome ? { root: downloads, name: join(home, name) } : { root, name });
  const places = readPictureNames(asset.images).map((name) => placeOf(name, true, images));
  // The page looks for every cover of another name in the covers folder.
  return cover ? [...places, placeOf(cover, /^cover\.\w+$/i.test(cover), covers)] : places;
}

/**
 * The paths of everything that an asset lists, the user's own files included. Where a file lies is only looked for when one
 * of its places matters to the caller, and only when its turn comes: on a slow disk that takes long.
 */
export function* usedFiles(
  DIRS: LibraryFolders,
  { folder, cover, images, files }: Pick<ModelRow, "folder" | "cover" | "images" | "files">,
  matters?: (path: string) => boolean,
): Generator<string> {
  for (const place of placesOfPictures(DIRS, { folder, cover, images })) yield pathOfPlace(place);
  for (const entry of readEntries(files)) {
    const path = pathOfEntry(DIRS, folder, entry, matters);
    if (path) yield path;
  }
}

/**
 * The names of an asset's images in the library. An image is a name, or a record with several: those that are web
 * addresses or whole paths say where it came from.
 */
export function readPictureNames(images: string | null | undefined): string[] {
  return parseArr<unknown>(images).flatMap((image) => {
    const names = isPlainRecord(image) ? [image.url, image.localPath, image.name] : [image];
    return names.find((name) => typeof name === "string" && name !== "" && !/^([\\/]|[a-z]+:)/i.test(name)) ?? [];
  }) as string[];
}

export function pathOfPlace({ root, name }: OwnedTarget): string {
  return resolve(root, name);
}

export function readEntries(files: string | null): FileEntry[] {
  return parseArr(files).filter(isPlainRecord) as FileEntry[];
}

/** Where the file of an entry lies, or its archive, whether or not it is there; null for a file that lies nowhere yet. */
export function pathOfEntry(
  { downloads }: Pick<LibraryFolders, "downloads">,
  folder: string | null,
  entry: FileEntry,
  matters = (_path: string) => true,
): string | null {
  const { localName, archivePath } = entry;
  if (archivePath) return resolve(archiveOf(String(archivePath)));
  if (isUsersOwn({ folder }, entry)) return resolve(folder!, String(entry.relativePath || entry.name || localName));
  if (!localName) return null;
  const names = placesOfEntry({ folder }, String(localName));
  const isLookedFor = names.some((name) => matters(join(downloads, name)));
  return join(downloads, isLookedFor ? firstThere(downloads, names) : names[0]!);
}

/** Where the file of a row of `model_files` lies, whether or not it is there. */
export function pathOfRow({ downloads }: Pick<LibraryFolders, "downloads">, localName: string): string {
  return join(downloads, firstThere(downloads, placesOfRow({}, localName)));
}

/** An asset that was indexed in place lists files that stay where the user keeps them. */
function isUsersOwn({ folder }: Pick<ModelRow, "folder">, { downloaded }: FileEntry): boolean {
  return Boolean(folder) && !isManagedFolder(folder) && !downloaded;
}
