import type { AssetFile } from "../../shell/library-records.ts";
import { isArchiveEntry, isLocalFile } from "./asset-files.ts";

const MIB = 1024 * 1024;
const largeLocalThumbnailBytes = 60 * MIB;
const largeEntryThumbnailBytes = 25 * MIB;

export interface ThumbnailLanes {
  local: AssetFile[];
  /** The server has to unpack these, the smallest ones first. */
  entries: AssetFile[];
  /** Wait until the page has nothing else to do. */
  large: AssetFile[];
}

export function sortIntoLanes(files: readonly AssetFile[]): ThumbnailLanes {
  const local = files.filter(isLocalFile);
  const entries = files.filter(isArchiveEntry).sort((one, other) => sizeOf(one) - sizeOf(other));
  const isLargeFile = (file: AssetFile) => sizeOf(file) > largeLocalThumbnailBytes;
  const isLargeEntry = (file: AssetFile) => sizeOf(file) > largeEntryThumbnailBytes;
  return {
    local: local.filter((file) => !isLargeFile(file)),
    entries: entries.filter((file) => !isLargeEntry(file)),
    large: [...local.filter(isLargeFile), ...entries.filter(isLargeEntry)],
  };
}

function sizeOf({ size }: AssetFile): number {
  return Number(size) || 0;
}
