import { entryNameOf } from "../../../common/archive-address.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { showsShape } from "../../../common/format-capabilities.ts";
import { downloadFileUrl, isPackedPicture } from "../../shell/assets/asset-addresses.ts";
import { isPreviewable3dName } from "../../shell/assets/format-registry.ts";
import type { Asset } from "../../shell/assets/library-records.ts";

/** Covers are squares of so many pixels. */
export const autoCoverSize = 512;

export interface CoverSource {
  type: "img-local" | "img-zip" | "3d-local" | "3d-zip";
  url: string;
  sizeBytes: number;
}

const IMAGE_NAME = /\.(jpe?g|png|webp)$/i;
const THREE_MF_NAME = /\.3mf$/i;

/**
 * What a cover can be made of: the asset's main file when that is a model, since a texture or a sketch beside it says
 * little. Else a picture comes before a model, and a file of the asset's own before one in an archive.
 */
export function pickCoverSource(asset: Asset): CoverSource | null {
  const local = (file: AssetFileEntry) => (file.downloaded && file.localName) || "";
  const packed = (file: AssetFileEntry) => (file.archivePath ? entryName(file) : "");
  const packedPicture = (file: AssetFileEntry) => (isPackedPicture(file) ? packed(file) : "");
  const localUrl = (file: AssetFileEntry) => downloadFileUrl(asset, file.localName!);
  const packedUrl = (file: AssetFileEntry) => `/api/zip-entry?path=${encodeURIComponent(file.archivePath!)}`;
  const isImage = (name: string) => IMAGE_NAME.test(name);
  // The server pictures those only when they lie in the library.
  const isPackedModel = (name: string) => isPreviewable3dName(name) && !THREE_MF_NAME.test(name);

  return (
    find("3d-local", local, showsShape, localUrl) ??
    find("img-local", local, isImage, localUrl) ??
    find("img-zip", packedPicture, isImage, packedUrl) ??
    find("3d-local", local, isPreviewable3dName, localUrl) ??
    find("3d-zip", packed, isPackedModel, packedUrl)
  );

  function find(
    type: CoverSource["type"],
    nameOf: (file: AssetFileEntry) => string,
    isUsable: (name: string) => boolean,
    urlOf: (file: AssetFileEntry) => string,
  ): CoverSource | null {
    const file = asset.files?.find((one) => isUsable(nameOf(one)) && !isHiddenCompanion(nameOf(one)));
    return file ? { type, url: urlOf(file), sizeBytes: Number(file.size) || 0 } : null;
  }
}

function entryName({ archivePath, name }: AssetFileEntry): string {
  return entryNameOf(archivePath) || name;
}

/** macOS puts one beside each file; its name promises more than it holds. */
function isHiddenCompanion(name: string): boolean {
  return /(^|[\\/])\._[^\\/]*$/.test(name);
}
