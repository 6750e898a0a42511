import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { isArchiveEntry, isLocalFile } from "../asset-files.ts";

const MIB = 1024 * 1024;
const largeLocalThumbnailBytes = 60 * MIB;
const largeEntryThumbnailBytes = 25 * MIB;

interface ThumbnailLanes {
  local: AssetFileEntry[];
  /** The server has to unpack these, the smallest ones first. */
  entries: AssetFileEntry[];
  /** Wait until the page has nothing else to do. */
  large: AssetFileEntry[];
}

export function sortIntoLanes(files: readonly AssetFileEntry[]): ThumbnailLanes {
  const local = files.filter(isLocalFile);
  const entries = files.filter(isArchiveEntry).sort((one, other) => sizeOf(one) - sizeOf(other));
  const isLargeFile = (file: AssetFileEntry) => sizeOf(file) > largeLocalThumbnailBytes;
  const isLargeEntry = (file: AssetFileEntry) => sizeOf(file) > largeEntryThumbnailBytes;
  return {
    local: local.filter((file) => !isLargeFile(file)),
    entries: entries.filter((file) => !isLargeEntry(file)),
    large: [...local.filter(isLargeFile), ...entries.filter(isLargeEntry)],
  };
}

function sizeOf({ size }: AssetFileEntry): number {
  return Number(size) || 0;
}
