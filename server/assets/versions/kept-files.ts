import { join } from "node:path";
import { recordOrEmpty } from "../../../common/exact-record.ts";
import { listOf, textOf } from "../../../common/product/loose-values.ts";
import { type AssetVersionSnapshot, type ModelRow, parseArr } from "../../db/asset-record.ts";
import { type AssetPlace, isManagedFolder } from "../../files/asset-files.ts";
import type { OwnedTarget } from "../../files/owned-path-operations.ts";
import { storedName } from "../files/stored-name.ts";
import type { LibraryFolders } from "../places/asset-places.ts";

/** In an asset's folder: a folder for each saved version, which its name tells. */
const VERSIONS_FOLDER = "versions";

/** Where the files of a saved version are kept, relative to the downloads folder. */
export function folderOfSnapshot(
  { folder }: AssetPlace,
  { id, name }: Pick<AssetVersionSnapshot, "id" | "name">,
): string {
  return join(isManagedFolder(folder) ? folder : "", VERSIONS_FOLDER, storedName(id.slice(0, 8), name));
}

/** The folders of an asset's saved versions, and the paths of what was kept there; older versions have none. */
export function placesOfSnapshots({ downloads }: LibraryFolders, asset: Pick<ModelRow, "folder" | "versions">) {
  const folders: OwnedTarget[] = [];
  const paths: string[] = [];
  for (const { id, name, files } of parseArr<unknown>(asset.versions).map(recordOrEmpty)) {
    if (typeof id !== "string" || typeof name !== "string") continue;
    const folder = folderOfSnapshot(asset, { id, name });
    folders.push({ root: downloads, name: folder, recursive: true });
    for (const { localName } of listOf(files).map(recordOrEmpty))
      paths.push(join(downloads, folder, textOf(localName)));
  }
  return { folders, paths };
}
