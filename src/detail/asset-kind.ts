import { assetTypeForName } from "../shell/assets/format-registry.ts";
import type { Asset } from "../shell/assets/library-records.ts";
import { isModelFile } from "./asset-files.ts";

/** An asset that nobody has typed yet is taken for what its first file is. */
export function displayAssetType({ assetType, files }: Asset): string {
  if (assetType && assetType !== "other") return assetType;
  const named = (files ?? []).map((file) => file.localName || file.name).find(Boolean);
  return named ? assetTypeForName(named) : assetType || "other";
}

/** Which layout the panel takes: an asset with any model in it is shown as one. */
export function detailModuleKind(asset: Asset): string {
  if (asset.assetType === "product") return "product";
  return asset.assetType === "3d_model" || asset.files?.some(isModelFile) ? "3d_model" : displayAssetType(asset);
}
