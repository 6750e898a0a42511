import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { showMediaPreview } from "../../preview/viewer/media-preview.ts";
import { loadModelPreviewWithCover } from "../../preview/viewer/viewer-cover.ts";
import { downloadFileUrl } from "../../shell/assets/asset-addresses.ts";
import { viewable3dExtensions } from "../../shell/assets/format-registry.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { fileExtension, filePreviewUrl, isLocalFile } from "../asset-files.ts";
import { detailApp, findDetailAsset, preferSlicerFile } from "../shown-asset.ts";

/** Shows a file of the open asset in the viewer; one that hasn't been downloaded can't be shown. */
export function previewAssetFile(asset: Asset, file: AssetFileEntry): void {
  preferSlicerFile(isLocalFile(file) ? file.localName : null);
  const url = filePreviewUrl(asset, file);
  if (!url) return;
  const extension = fileExtension(file);
  if (viewable3dExtensions.has(extension)) previewModel(url, asset.id);
  else showMediaPreview(url, extension);
}

/** For plug-ins: shows a downloaded file. */
function previewFile(localName: string, assetId: string): void {
  if (detailApp.getCurrentModelId() === assetId) preferSlicerFile(localName);
  const asset = findDetailAsset(assetId) ?? { id: assetId, name: "", tags: [] };
  previewModel(downloadFileUrl(asset, localName), assetId);
}

/** An asset without a cover gets the picture of the model. It may have got one since its files were listed. */
function previewModel(url: string, assetId: string): void {
  loadModelPreviewWithCover(url, findDetailAsset(assetId)?.cover ? null : assetId);
}

declare global {
  interface Window {
    previewFile?: typeof previewFile;
  }
}
window.previewFile = previewFile;
