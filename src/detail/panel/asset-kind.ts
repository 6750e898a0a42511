import { assetTypeForName, viewable3dExtensions } from "../../shell/format-registry.ts";
import type { Asset } from "../../shell/library-records.ts";
import { fileDisplayPath, fileExtension, isDotUnderscoreName } from "../files/asset-files.ts";

/** An asset that nobody has typed yet is taken for what its first file is. */
export function displayAssetType({ assetType, files }: Asset): string {
  if (assetType && assetType !== "other") return assetType;
  const named = (files ?? []).map((file) => file.localName || file.name).find(Boolean);
  return named ? assetTypeForName(named) : assetType || "other";
}

/** Which layout the panel takes: an asset with any model in it is shown as one. */
export function detailModuleKind(asset: Asset): string {
  if (asset.assetType === "product") return "product";
  const hasModel = (asset.files ?? []).some(
    (file) => !isDotUnderscoreName(fileDisplayPath(file)) && viewable3dExtensions.has(fileExtension(file)),
  );
  return asset.assetType === "3d_model" || hasModel ? "3d_model" : displayAssetType(asset);
}
