import { entryNameOf } from "../../common/archive-address.ts";
import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import { showsShape } from "../../common/format-capabilities.ts";
import { downloadFileUrl } from "../shell/assets/asset-addresses.ts";
import { normalizeExtension, viewable3dExtensions } from "../shell/assets/format-registry.ts";
import type { Asset } from "../shell/assets/library-records.ts";
import { translate } from "../shell/i18n.ts";

/** A file of the library's own. */
export type LocalFile = AssetFileEntry & { localName: string };
/** A file inside one of the library's archives. */
type ArchiveEntry = AssetFileEntry & { archivePath: string };

export function isLocalFile(file: AssetFileEntry): file is LocalFile {
  return Boolean(file.downloaded && file.localName) && !isDotUnderscoreName(file.localName!);
}

export function isArchiveEntry(file: AssetFileEntry): file is ArchiveEntry {
  return !isLocalFile(file) && Boolean(file.archivePath);
}

/** macOS puts a companion beside each file, whose name begins like this and which holds nothing to see. */
export function isDotUnderscoreName(path: string): boolean {
  return path.split(/[\\/]/).at(-1)!.startsWith("._");
}

/** Whether the viewer could draw a file, wherever it is. */
export function isModelFile(file: AssetFileEntry): boolean {
  return !isDotUnderscoreName(fileDisplayPath(file)) && viewable3dExtensions.has(fileExtension(file));
}

/**
 * The model that stands for an asset: one of the library's own before those in archives, and of these one whose shape can
 * be seen before what a slicer has made of it.
 */
export function mainModelFile(files: readonly AssetFileEntry[] = []): AssetFileEntry | undefined {
  const models = files.filter(isModelFile);
  const own = models.filter(isLocalFile);
  return own.find(({ localName }) => showsShape(localName)) ?? own[0] ?? models.find(isArchiveEntry);
}

export function fileDisplayPath({ localName, archivePath, name }: AssetFileEntry): string {
  return localName || entryNameOf(archivePath) || name || "";
}

export function fileExtension(file: AssetFileEntry): string {
  return normalizeExtension(fileDisplayPath(file));
}

export function fileDisplayName(file: AssetFileEntry): string {
  return file.name || fileDisplayPath(file) || translate("detail.unnamedFile");
}

/** Names a file within its asset; empty for one that is only known by its address elsewhere. */
export function fileKey({ downloaded, localName, archivePath }: AssetFileEntry): string {
  return (downloaded && localName) || archivePath || "";
}

/** The pictures that an asset has beside its files. */
export function ownPictureNames({ images = [] }: Asset): string[] {
  const nameOf = (image: (typeof images)[number]) =>
    typeof image === "string" ? image : image?.url || image?.localPath || image?.name;
  return images.flatMap((image) => nameOf(image) || []);
}

/** Null for a file that hasn't been downloaded yet. */
export function filePreviewUrl(asset: Asset, file: AssetFileEntry): string | null {
  if (isLocalFile(file)) return downloadFileUrl(asset, file.localName);
  return isArchiveEntry(file) ? `/api/zip-entry?path=${encodeURIComponent(file.archivePath)}` : null;
}
