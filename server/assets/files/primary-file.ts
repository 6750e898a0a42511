import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { primaryEntry } from "../../../common/main-file.ts";

/** An asset's fingerprint once the file of a local name has another content. */
export function fingerprintAfter(
  { fileHash, files }: { fileHash: string | null; files: readonly AssetFileEntry[] },
  changed: { localName: string; fingerprint: string | null },
): string | null {
  return fileHash && primaryEntry(files)?.localName === changed.localName ? changed.fingerprint : fileHash;
}
