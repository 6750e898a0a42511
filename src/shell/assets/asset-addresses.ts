import { entryNameOf } from "../../../common/archive-address.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { percentDecoded } from "../../../common/percent-decoding.ts";
import type { Asset } from "./library-records.ts";

const IMAGE_NAME = /\.(jpe?g|png|webp)$/i;
/** No real cover is larger, but a picture in a small archive can be. */
const MAX_PACKED_PICTURE_BYTES = 50 * 1024 * 1024;
const FOLDER_COVER_NAME = /^cover\.(avif|gif|png|jpe?g|webp)$/i;

/** The asset's own folder in the library. One that was indexed in place has none: its folder is the user's. */
export function managedFolder({ folder }: Asset): string | null {
  return folder && !/^([\\/]|[a-z]:)/i.test(folder) ? folder : null;
}

/** The address of an asset's cover, else of its first usable picture. */
export function assetCoverUrl(asset: Asset): string | null {
  if (!asset.cover) return assetImageUrl(asset);
  const isInFolder = asset.folder && FOLDER_COVER_NAME.test(asset.cover);
  return isInFolder ? addressOf("downloads", asset.folder!, asset.cover) : addressOf("covers", asset.cover);
}

export function assetImageUrl(asset: Asset): string | null {
  return pickFileImageUrl(managedFolder(asset), asset.files);
}

/** The first picture among the files, else the first one inside an archive. */
function pickFileImageUrl(
  folder: string | null | undefined,
  files: readonly AssetFileEntry[] | null | undefined,
): string | null {
  if (!files) return null;
  for (const file of files) {
    const isThere = folder || file.downloaded === true || file.downloaded === 1;
    const parts = isThere ? imagePathParts(file.localName) : null;
    if (parts) return addressOf("downloads", ...(folder ? [folder] : []), ...parts);
  }
  const packed = files.find(isPackedPicture);
  return packed ? `/api/zip-entry?path=${encodeURIComponent(packed.archivePath!)}` : null;
}

/** Whether a file is a picture inside an archive that can be shown as a cover. */
export function isPackedPicture(file: AssetFileEntry): boolean {
  if (!file.archivePath || (file.size ?? 0) > MAX_PACKED_PICTURE_BYTES) return false;
  return IMAGE_NAME.test(packedName(file));
}

/** The address of one of the asset's own pictures. */
export function imageFileUrl(asset: Asset, name: string): string {
  return asset.folder ? addressOf("downloads", asset.folder, name) : addressOf("images", name);
}

export function downloadFileUrl(asset: Asset, localName: string): string {
  const folder = managedFolder(asset);
  return addressOf("downloads", ...(folder ? [decoded(folder)] : []), decoded(localName));
}

function addressOf(...parts: string[]): string {
  return `/${parts.map(encodeURIComponent).join("/")}`;
}

/** A name that could lead out of its folder, or a hidden companion file of macOS, gives none. */
function imagePathParts(localName: unknown): string[] | null {
  if (typeof localName !== "string" || !IMAGE_NAME.test(localName)) return null;
  const parts = localName.split(/[\\/]/);
  const isUnsafe = parts.some((part) => part === "" || part === "." || part === ".." || part.includes(":"));
  return isUnsafe || parts.at(-1)!.startsWith("._") ? null : parts;
}

function packedName({ archivePath, name }: AssetFileEntry): string {
  return entryNameOf(archivePath) || name || "";
}

/** Some stored names are already encoded; a text that isn't stays as it is. */
function decoded(text: string): string {
  return percentDecoded(text) ?? text;
}
