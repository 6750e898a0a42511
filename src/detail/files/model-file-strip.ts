import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { managedFolder } from "../../shell/assets/asset-addresses.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { byId } from "../../shell/element.ts";
import {
  fileDisplayName,
  fileExtension,
  fileKey,
  filePreviewUrl,
  isArchiveEntry,
  isLocalFile,
  isModelFile,
} from "../asset-files.ts";
import { getPreferredSlicerFile, onFileAdded } from "../shown-asset.ts";
import { takeDroppedFiles } from "./dropped-files.ts";
import { createFileCard, showCardPicture } from "./file-cards.ts";
import { dragAssetFile, preExtractEntry } from "./file-drag.ts";
import { previewAssetFile } from "./file-preview.ts";
import { cancelFileThumbnails, fileThumbnailUrl, queueFileThumbnails } from "./file-thumbnails.ts";
import { createAddCard, uploadDroppedFiles } from "./file-upload.ts";

onFileAdded((asset) => renderModelFileStrip(asset, byId("model-files-section")?.hidden === false));

/** Shows the 3D files of an asset as pictures, and takes new ones; or hides all that. */
export function renderModelFileStrip(asset: Asset, isShown: boolean): void {
  cancelFileThumbnails();
  const section = byId("model-files-section");
  const strip = byId("model-file-strip");
  if (!section || !strip) return;
  section.hidden = !isShown;
  strip.replaceChildren();
  if (!isShown) return;
  const files = (asset.files ?? []).filter(isModelFile);
  const active = chooseActive(files);
  strip.append(...files.map((file) => createModelFileCard(asset, file, file === active)), createAddCard());
  takeDroppedFiles(strip, uploadDroppedFiles);
  void queueFileThumbnails(asset, files, (key, picture) => {
    const cards = [...strip.querySelectorAll<HTMLElement>(".file-card")];
    const card = cards.find(({ dataset }) => dataset.mod3dKey === key);
    if (card) showCardPicture(card, [picture]);
  });
}

/** The file that was previewed last, else the one that the viewer begins with. */
function chooseActive(files: readonly AssetFileEntry[]): AssetFileEntry | undefined {
  const local = files.filter(isLocalFile);
  return (
    local.find(({ localName }) => localName === getPreferredSlicerFile()) ?? local[0] ?? files.find(isArchiveEntry)
  );
}

function createModelFileCard(asset: Asset, file: AssetFileEntry, isActive: boolean): HTMLElement {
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
function picturesOf(asset: Asset, file: AssetFileEntry): string[] {
  const key = fileKey(file);
  const own = key ? [fileThumbnailUrl(asset.id, key)] : [];
  if (!isLocalFile(file) || fileExtension(file) !== "3mf") return own;
  const place = new URLSearchParams({ folder: managedFolder(asset) ?? "", file: file.localName });
  return [...own, `/api/3mf-thumb?${place}`];
}
