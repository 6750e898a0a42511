import type { AssetType } from "../../../common/asset-types.ts";

const PRIORITY: readonly AssetType[] = ["3d_model", "video", "audio", "document", "spreadsheet", "image", "archive"];

/** Of the types of an asset's files, the one that names the asset's. */
export function leadingType(typesOfFiles: Iterable<string | undefined>): AssetType {
  const found = new Set(typesOfFiles);
  return PRIORITY.find((type) => found.has(type)) ?? "other";
}
