import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";

/** The file that an asset's fingerprint belongs to: its first that lies on a disk, for members of an archive that one. */
export function primaryEntry(files: readonly AssetFileEntry[]): AssetFileEntry | undefined {
  return files.find((entry) => entry.localName || entry.relativePath || entry.archivePath);
}

/** An asset's fingerprint once the file of a local name has another content. */
export function fingerprintAfter(
  { fileHash, files }: { fileHash: string | null; files: readonly AssetFileEntry[] },
  changed: { localName: string; fingerprint: string | null },
): string | null {
  return fileHash && primaryEntry(files)?.localName === changed.localName ? changed.fingerprint : fileHash;
}
