import { byId } from "../../shell/element.ts";
import { viewable3dExtensions } from "../../shell/format-registry.ts";
import type { Asset, AssetFile } from "../../shell/library-records.ts";
import { onFileAdded } from "../panel/shown-asset.ts";
import {
  fileDisplayName,
  fileDisplayPath,
  fileExtension,
  fileKey,
  filePreviewUrl,
  isArchiveEntry,
  isDotUnderscoreName,
  isLocalFile,
} from "./asset-files.ts";
import { createFileCard, showCardPicture } from "./file-cards.ts";
import { dragAssetFile, preExtractEntry } from "./file-drag.ts";
import { previewAssetFile } from "./file-preview.ts";
import { cancelFileThumbnails, fileThumbnailUrl, queueFileThumbnails } from "./file-thumbnails.ts";
import { createAddCard, takeDroppedFiles } from "./file-upload.ts";

onFileAdded((asset, newFile) => {
  const isShown = byId("model-files-section")?.hidden === false;
  renderModelFileStrip(asset, isShown, fileKey(newFile));
});

/** Shows the 3D files of an asset as pictures, and takes new ones; or hides all that. */
export function renderModelFileStrip(asset: Asset, isShown: boolean, activeKey?: string): void {
  cancelFileThumbnails();
  const section = byId("model-files-section");
  const strip = byId("model-file-strip");
  if (!section || !strip) return;
  section.hidden = !isShown;
  strip.replaceChildren();
  if (!isShown) return;
  const files = (asset.files ?? []).filter(isModelFile);
  const active = chooseActive(files, activeKey);
  strip.append(...files.map((file) => createModelFileCard(asset, file, file === active)), createAddCard());
  takeDroppedFiles(strip);
  void queueFileThumbnails(asset, files, (key, picture) => {
    const cards = [...strip.querySelectorAll<HTMLElement>(".file-card")];
    const card = cards.find(({ dataset }) => dataset.mod3dKey === key);
    if (card) showCardPicture(card, [picture]);
  });
}

function isModelFile(file: AssetFile): boolean {
  return !isDotUnderscoreName(fileDisplayPath(file)) && viewable3dExtensions.has(fileExtension(file));
}

function chooseActive(files: readonly AssetFile[], activeKey?: string): AssetFile | undefined {
  const chosen = activeKey ? files.find((file) => fileKey(file) === activeKey) : undefined;
  return chosen ?? files.find(isLocalFile) ?? files.find(isArchiveEntry);
}

function createModelFileCard(asset: Asset, file: AssetFile, isActive: boolean): HTMLElement {
  const card = createFileCard({
    name: fileDisplayName(file),
    label: fileExtension(file).toUpperCase(),
    pictures: picturesOf(asset, file),
    isActive,
    ...(filePreviewUrl(asset, file) && {
      onOpen: () => previewAssetFile(asset, file),
      onPress: () => isArchiveEntry(file) && void preExtractEntry(file.archivePath),
      onDrag: (event) => dragAssetFile(event, asset, file, true),
    }),
  });
  card.dataset.mod3dKey = fileKey(file);
  return card;
}

/** Its own thumbnail, else the picture that a 3MF file brings along. */
function picturesOf({ id, folder }: Asset, file: AssetFile): string[] {
  const key = fileKey(file);
  const own = key ? [fileThumbnailUrl(id, key)] : [];
  if (!isLocalFile(file) || fileExtension(file) !== "3mf") return own;
  const place = new URLSearchParams({ folder: folder ?? "", file: file.localName });
  return [...own, `/api/3mf-thumb?${place}`];
}
