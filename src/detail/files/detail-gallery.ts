import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { currentPreview } from "../../preview/current-preview.ts";
import { hideImageArea, showPicture, showPlaceholder } from "../../preview/image-area.ts";
import { previewUrlExtension } from "../../preview/preview-address.ts";
import { offerDownload } from "../../preview/viewer/drag-out.ts";
import { showMediaPreview } from "../../preview/viewer/media-preview.ts";
import { clearViewerObject, resetViewer } from "../../preview/viewer/viewer.ts";
import { assetCoverUrl, imageFileUrl } from "../../shell/assets/asset-addresses.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { byId, setHidden } from "../../shell/element.ts";
import {
  fileDisplayName,
  fileDisplayPath,
  fileExtension,
  filePreviewUrl,
  isArchiveEntry,
  isDotUnderscoreName,
  ownPictureNames,
} from "../asset-files.ts";
import { onFileAdded, preferSlicerFile } from "../shown-asset.ts";
import { createFileCard } from "./file-cards.ts";
import { dragEntry, preExtractEntry } from "./file-drag.ts";

const IMAGE_FORMATS: ReadonlySet<string> = new Set(["jpg", "jpeg", "png", "webp", "gif", "bmp", "svg"]);

interface GalleryImage {
  source: string;
  name: string;
  /** For a picture inside an archive. */
  archivePath?: string;
}

onFileAdded(renderGallery);

/** Shows the pictures of an asset, if it has any. */
export function renderGallery(asset: Asset): void {
  const images = galleryImagesOf(asset);
  setHidden("images-section", images.length === 0);
  byId("image-gallery")?.replaceChildren(...images.map(createImageCard));
}

/** Each picture once, however many names it has: the cover first, then the asset's own pictures and its files. */
function galleryImagesOf(asset: Asset): GalleryImage[] {
  const cover = asset.cover ? [{ source: assetCoverUrl(asset)!, name: asset.cover }] : [];
  const images: GalleryImage[] = [
    ...cover,
    ...ownPictureNames(asset).map((name) => ({ source: imageFileUrl(asset, name), name })),
    ...(asset.files ?? []).filter(isImageFile).flatMap((file) => {
      const source = filePreviewUrl(asset, file);
      const archivePath = isArchiveEntry(file) ? file.archivePath : undefined;
      return source ? [{ source, name: fileDisplayName(file), archivePath }] : [];
    }),
  ];
  const known = new Set<string>();
  return images.filter(({ source }) => !known.has(source) && known.add(source));
}

function isImageFile(file: AssetFileEntry): boolean {
  return !isDotUnderscoreName(fileDisplayPath(file)) && IMAGE_FORMATS.has(fileExtension(file));
}

function createImageCard(image: GalleryImage, index: number): HTMLElement {
  const { source, name, archivePath } = image;
  return createFileCard({
    name,
    label: previewUrlExtension(source).toUpperCase(),
    pictures: [source],
    isActive: index === 0,
    onOpen: () => {
      preferSlicerFile(null);
      showImageInViewer(source);
    },
    onPress: () => archivePath && void preExtractEntry(archivePath),
    onDrag: (event) => (archivePath ? dragEntry(event, archivePath) : offerDownload(event, { name, url: source })),
  });
}

function showImageInViewer(url: string): void {
  if (previewUrlExtension(url) === "svg") {
    showMediaPreview(url, "svg"); // archives hand drawings out without their type, which a picture needs
    return;
  }
  resetViewer();
  clearViewerObject();
  setHidden("ctrl-drag", true);
  const { signal } = currentPreview();
  showPicture(url, () => !signal.aborted).catch(() => {
    if (signal.aborted) return;
    hideImageArea();
    showPlaceholder();
  });
}
