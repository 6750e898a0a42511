import type { AssetFileEntry } from "../../db/asset-record.ts";

/** The file that an asset's fingerprint belongs to; for the members of an archive that is the archive. */
export function primaryEntry(files: readonly AssetFileEntry[]): AssetFileEntry | undefined {
  return files.find((entry) => entry.localName || entry.archivePath);
}
