import type { EventActor } from "../../../common/asset-events.ts";
import { fnv1aHex } from "../../../common/text-hash.ts";
import { ownedPath } from "../../files/owned-path-operations.ts";
import { replaceFile } from "../../files/replace-file.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";

/** Keeps the picture of one file of an asset, and answers its address. The page finds it by the same name. */
export function storeFileThumbnail(
  library: ChangeServices & { DIRS: { covers: string } },
  assetId: string,
  { fileKey, picture }: { fileKey: string; picture: Uint8Array },
  actor?: EventActor,
): string {
  const fileName = `${assetId}_ft_${fnv1aHex(`${assetId}::${fileKey}`)}.jpg`;
  replaceFile(ownedPath(library.DIRS.covers, fileName), picture);
  recordAssetChange(library, {
    actor,
    id: assetId,
    after: { fileKey, fileName },
    pluginAudit: { operation: "UPDATE_FILE_THUMBNAIL" },
  });
  return `/covers/${fileName}`;
}
