import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { parseArr } from "../../db/asset-record.ts";
import { type AssetPlace, findOwnFile } from "../../files/asset-files.ts";

/** As much of an asset as tells which files the library keeps for it, and where. */
export interface FiledAsset extends AssetPlace {
  files: string | null;
}

/** The entries of the files that the library has copied; the first is the asset's main one. */
export function managedEntries({ files }: FiledAsset): AssetFileEntry[] {
  return parseArr<AssetFileEntry>(files).filter(
    (entry) => isPlainRecord(entry) && Boolean(entry.localName) && Boolean(entry.downloaded),
  );
}

/** The path of the asset's main one; null when there is none, or it isn't there. */
export function findMainManagedFile(dirs: { downloads: string }, asset: FiledAsset): string | null {
  const [main] = managedEntries(asset);
  return main ? findOwnFile(dirs, asset, main) : null;
}

/**
 * The paths of these files; null when one of them isn't there. Gives way before each: an asset may have thousands, on a
 * slow disk.
 */
export async function findManagedFiles(
  dirs: { downloads: string },
  asset: FiledAsset,
  giveWay: () => Promise<void>,
): Promise<string[] | null> {
  const paths: string[] = [];
  for (const entry of managedEntries(asset)) {
    await giveWay();
    const path = findOwnFile(dirs, asset, entry);
    if (!path) return null;
    paths.push(path);
  }
  return paths;
}

/** Whether all of these files are there. */
export async function hasManagedFiles(
  dirs: { downloads: string },
  asset: FiledAsset,
  giveWay: () => Promise<void>,
): Promise<boolean> {
  return (await findManagedFiles(dirs, asset, giveWay)) !== null;
}
