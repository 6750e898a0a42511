import { stat } from "node:fs/promises";
import type { AssetRecord } from "../../db/asset-record.ts";
import { findFileToRead } from "../../files/asset-files.ts";

/**
 * The bytes that an asset's files have now. Slicers save over them, and people remove them, without telling the library:
 * what it has counted is older.
 */
export async function measureSizeOnDisk(
  dirs: { downloads: string },
  asset: Pick<AssetRecord, "folder" | "files">,
): Promise<number> {
  let bytes = 0;
  for (const entry of asset.files) {
    const path = findFileToRead(dirs, asset, entry);
    const found = path && (await stat(path).catch(() => null)); // one after another, so that others have their turn
    if (found) bytes += found.size;
  }
  return bytes;
}
