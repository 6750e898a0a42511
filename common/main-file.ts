import { showsShape } from "./format-capabilities.ts";

/** As much of an asset's file as tells what it is and whether it lies on a disk. */
interface ListedFile {
  name?: string | null;
  localName?: string | null;
  relativePath?: string | null;
  archivePath?: string | null;
}

/**
 * The file that decides what an asset shows, its size, its facts and its cover: the first model on disk, else the first
 * file there. The asset's type doesn't tell it: a note beside a photo makes a document of both.
 */
export function mainEntry<Entry extends ListedFile>(files: readonly Entry[]): Entry | undefined {
  return (
    files.find((entry) => isOnDisk(entry) && !entry.archivePath && showsShape(nameOf(entry))) ?? primaryEntry(files)
  );
}

/** The file that an asset's fingerprint belongs to: its first that lies on a disk, for members of an archive that one. */
export function primaryEntry<Entry extends ListedFile>(files: readonly Entry[]): Entry | undefined {
  return files.find(isOnDisk);
}

function isOnDisk({ localName, relativePath, archivePath }: ListedFile): boolean {
  return Boolean(localName || relativePath || archivePath);
}

function nameOf({ localName, relativePath, name }: ListedFile): string {
  return localName || relativePath || name || "";
}
