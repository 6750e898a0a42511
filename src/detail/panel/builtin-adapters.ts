import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { hideImageArea, showPicture, showPlaceholder } from "../../preview/image-area.ts";
import { loadFailureText } from "../../preview/load-failure-text.ts";
import { previewUrlExtension } from "../../preview/preview-address.ts";
import { showMediaPreview } from "../../preview/viewer/media-preview.ts";
import { clearViewerObject, loadModelPreview, resetViewer } from "../../preview/viewer/viewer.ts";
import { captureViewerCover } from "../../preview/viewer/viewer-cover.ts";
import { assetCoverUrl } from "../../shell/assets/asset-addresses.ts";
import { previewable3dExtensions } from "../../shell/assets/format-registry.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { translate } from "../../shell/i18n.ts";
import { fileExtension, filePreviewUrl, isLocalFile, mainModelFile } from "../asset-files.ts";
import { findDetailAsset } from "../shown-asset.ts";
import { type DetailAdapter, registerDetailAdapter } from "./detail-adapters.ts";

/** Of several files that aren't models, the first of the first group that occurs is shown. */
const MEDIA_GROUPS: readonly (readonly string[])[] = [
  ["jpg", "jpeg", "png", "gif", "webp", "svg", "bmp", "psd", "psb", "exr"],
  ["mp4", "webm", "mov", "mkv", "avi", "m4v"],
  ["pdf"],
  ["mp3", "wav", "ogg", "flac", "aac", "m4a"],
];

let areRegistered = false;

export function registerBuiltinDetailAdapters(): void {
  if (areRegistered) return;
  areRegistered = true;
  for (const adapter of [model3dDetailAdapter, mediaDetailAdapter, fallbackDetailAdapter]) {
    registerDetailAdapter(adapter);
  }
}

const model3dDetailAdapter: DetailAdapter = {
  id: "3d-model",
  label: "3D Model",
  priority: 80,
  canHandle: (asset, files) => asset.assetType === "3d_model" || mainModelFile(files) !== undefined,
  render(_container, asset) {
    const files = asset.files ?? [];
    const model = mainModelFile(files);
    // Of a format that can't be drawn, the viewer at least says whose files these are.
    const file = model ?? files.find((candidate) => isLocalFile(candidate) && is3dFormat(candidate));
    const url = file && filePreviewUrl(asset, file);
    if (!url) showCover(asset, textWithoutModel(files));
    else if (!model) loadModelPreview(url);
    else showModel(asset, url);
  },
};

const mediaDetailAdapter: DetailAdapter = {
  id: "media",
  label: translate("mediaPreview.label"),
  priority: 40,
  canHandle: ({ assetType }, files) =>
    assetType !== "3d_model" && assetType !== "product" && findMediaFile(files) !== undefined,
  render(_container, asset) {
    const file = findMediaFile(asset.files ?? []);
    const url = file && filePreviewUrl(asset, file);
    if (url) showMediaPreview(url, fileExtension(file));
  },
};

/** Leaves what the panel has put there: the cover, or the hint. */
const fallbackDetailAdapter: DetailAdapter = {
  id: "fallback",
  label: translate("fallbackPreview.label"),
  priority: -9999,
  canHandle: () => true,
  render(container) {
    container.dataset.previewAdapter = "fallback";
  },
};

/** Says why there is nothing to see; below, there is nothing to click either. */
function textWithoutModel(files: readonly AssetFileEntry[]): string | undefined {
  if (files.length === 0) return translate("modelActions.noLocalFile");
  const file = files.find(isLocalFile);
  return file && translate("viewer.noBuiltinPreview", fileExtension(file).toUpperCase());
}

function showModel(asset: Asset, url: string): void {
  loadModelPreview(
    url,
    () => {
      const { cover } = findDetailAsset(asset.id) ?? asset; // it may have got one while the model was read
      if (!cover) captureViewerCover(asset.id, url);
    },
    () => showCover(asset, loadFailureText(previewUrlExtension(url))),
  );
}

function showCover(asset: Asset, textWithoutCover?: string): void {
  resetViewer();
  clearViewerObject();
  const showText = () => {
    hideImageArea();
    showPlaceholder(textWithoutCover);
  };
  const cover = assetCoverUrl(asset);
  if (cover) showPicture(cover).catch(showText);
  else showText();
}

function findMediaFile(files: readonly AssetFileEntry[]): AssetFileEntry | undefined {
  const candidates = files.filter((file) => isLocalFile(file) && !is3dFormat(file));
  const group = MEDIA_GROUPS.find((extensions) => candidates.some((file) => extensions.includes(fileExtension(file))));
  return group ? candidates.find((file) => group.includes(fileExtension(file))) : candidates[0];
}

function is3dFormat(file: AssetFileEntry): boolean {
  return previewable3dExtensions.has(fileExtension(file));
}
