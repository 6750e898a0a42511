import { entryNameOf } from "../../../common/archive-address.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { assetCoverUrl, downloadFileUrl, imageFileUrl } from "../../shell/assets/asset-addresses.ts";
import { normalizeExtension } from "../../shell/assets/format-registry.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { translate } from "../../shell/i18n.ts";
import { ownPictureNames } from "../asset-files.ts";

/** One card of the folder view. */
export interface FolderItem {
  type: "image" | "3d" | "other";
  url: string;
  /** In small letters. */
  extension: string;
  name: string;
  /** What the asset knows of it; its cover and its own pictures are only names. */
  file?: AssetFileEntry;
}

const MODEL_FORMATS: ReadonlySet<string> = new Set(["stl", "3mf", "obj", "ply", "gltf", "glb"]);
const IMAGE_FORMATS: ReadonlySet<string> = new Set(["jpg", "jpeg", "png", "gif", "webp", "bmp", "avif"]);

/** The cover, the pictures and the files of an asset. */
export function folderItemsOf(asset: Asset): FolderItem[] {
  return [
    ...(asset.cover ? [pictureItem(assetCoverUrl(asset)!, asset.cover, translate("folderView.coverLabel"))] : []),
    ...ownPictureNames(asset).map((name) => pictureItem(imageFileUrl(asset, name), name)),
    ...(asset.files ?? []).filter(isUsableFolderFile).flatMap((file) => fileItem(asset, file) ?? []),
  ];
}

/** macOS puts a companion beside each file, whose name begins like this and which holds nothing to see. */
export function isUsableFolderFile({ localName, name, archivePath }: AssetFileEntry): boolean {
  const path = localName || name || entryNameOf(archivePath);
  const leafName = path.split(/[\\/]/).at(-1)!;
  return leafName !== "" && !leafName.startsWith("._");
}

function pictureItem(url: string, path: string, name = path): FolderItem {
  return { type: "image", url, extension: extensionOf(path) || "img", name };
}

/** Null for a file that is only known by its address elsewhere. */
function fileItem(asset: Asset, file: AssetFileEntry): FolderItem | null {
  const { localName, archivePath } = file;
  if (localName) {
    const extension = extensionOf(localName);
    const type = IMAGE_FORMATS.has(extension) ? "image" : typeOf(extension);
    return { type, url: downloadFileUrl(asset, localName), extension, name: file.name || localName, file };
  }
  if (!archivePath) return null;
  const name = file.name || entryNameOf(archivePath);
  const extension = extensionOf(name);
  const url = `/api/zip-entry?path=${encodeURIComponent(archivePath)}`;
  return { type: typeOf(extension), url, extension, name, file };
}

function typeOf(extension: string): "3d" | "other" {
  return MODEL_FORMATS.has(extension) ? "3d" : "other";
}

function extensionOf(name: string): string {
  return name.includes(".") ? normalizeExtension(name) : "";
}
