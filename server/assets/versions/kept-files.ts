import { join, sep } from "node:path";
import { recordOrEmpty } from "../../../common/exact-record.ts";
import { listOf } from "../../../common/product/loose-values.ts";
import { type AssetVersionSnapshot, type ModelRow, parseArr } from "../../db/asset-record.ts";
import { type AssetPlace, type FileEntry, isManagedFolder } from "../../files/asset-files.ts";
import type { OwnedTarget } from "../../files/owned-path-operations.ts";
import { storedName } from "../files/stored-name.ts";
import { asItLies, type LibraryFolders } from "../places/asset-places.ts";

/** Beside an asset's files: it has a folder for each saved version. */
export const VERSIONS_FOLDER = "versions";
/** A project may have a folder of that name, too. */
const KEPT = /(^|[\\/])versions[\\/][\da-f]{8}_/;
const OWN_ID = /^[\da-f]{8}-/;
/** Other programs take no path of any length. */
const MAX_NAME_LENGTH = 40;

/** What tells where they are. */
export type KeptVersions = Pick<ModelRow, "folder" | "versions">;

/** Where the files of a saved version are kept, relative to the downloads folder. */
export function folderOfVersion(
  { folder }: AssetPlace,
  { id, name }: Pick<AssetVersionSnapshot, "id" | "name">,
): string {
  const title = storedName(id.slice(0, 8), name.slice(0, MAX_NAME_LENGTH)).replace(/\.+$/, ""); // Windows takes no such end
  return join(isManagedFolder(folder) ? folder : "", VERSIONS_FOLDER, title);
}

/** The name of a file below that folder, out of which none leads. Empty for what has no file of its own. */
export function nameInVersion({ localName }: FileEntry): string {
  return join(sep, String(localName ?? "").replaceAll("\\", sep)).slice(1);
}

/** The folders that are kept of an asset's saved versions. Earlier releases kept nothing. */
export function foldersOfVersions({ downloads: root }: LibraryFolders, asset: KeptVersions): OwnedTarget[] {
  return listVersions(asset).map(({ folder }) => asItLies({ root, name: folder, recursive: true }));
}

/** The files in these folders: there may be hundreds of thousands. */
export function filesOfVersions({ downloads: root }: LibraryFolders, asset: KeptVersions): OwnedTarget[] {
  return listVersions(asset).flatMap(({ folder, files }) => {
    const names = listOf(files).map((entry) => nameInVersion(recordOrEmpty(entry)));
    return names.filter(Boolean).map((name) => asItLies({ root, name: join(folder, name) }));
  });
}

function listVersions(asset: KeptVersions): { folder: string; files: unknown }[] {
  return parseArr(asset.versions).flatMap((version) => {
    const { id, name, files } = recordOrEmpty(version);
    if (typeof id !== "string" || typeof name !== "string" || !OWN_ID.test(id)) return [];
    return [{ folder: folderOfVersion(asset, { id, name }), files }];
  });
}

/** Whether a path leads to something that is kept of a saved version: no asset lists it. */
export function isOfKeptVersion(path: string): boolean {
  return KEPT.test(path);
}
