import { refusePackage } from "./package-refusal.ts";

const GIB = 1024 ** 3;

const PRODUCTPACK_EXPANSION_LIMITS = Object.freeze({
  /** Folders included. */
  maxEntries: 100_000,
  maxEntryBytes: 2 * GIB,
  maxTotalBytes: 4 * GIB,
  /** Of unpacked to packed bytes. */
  maxCompressionRatio: 1000,
  /** Smaller entries may have any ratio. */
  ratioCheckMinBytes: 16 * 1024 ** 2,
});

const { maxEntries, maxEntryBytes, maxTotalBytes, maxCompressionRatio, ratioCheckMinBytes } =
  PRODUCTPACK_EXPANSION_LIMITS;

/**
 * Bounds what a package may unpack to: first by what it says of itself, then by what really comes out of it, since it
 * may have lied. Whoever goes on with a package that is half unpacked tells how much there is already.
 */
export function createProductPackExpansionBudget(unpackedBytes = 0) {
  const unpackedOfEntry = new Map<string, number>();
  let unpacked = unpackedBytes;
  let declared = 0;
  return { assertEntryCount, assertEntry, consume };

  function assertEntryCount(entries: number): void {
    if (entries <= maxEntries) return;
    throw refusePackage("PRODUCTPACK_TOO_MANY_ENTRIES", "ProductPack contains too many entries.", {
      entries,
      maxEntries,
    });
  }

  /** Due for every entry before any is read. */
  function assertEntry(name: string, declaredBytes: number, compressedBytes: number): void {
    declared += declaredBytes;
    if (declaredBytes > maxEntryBytes) {
      throw entryTooLarge("ProductPack entry expands beyond the supported size.", name, declaredBytes);
    }
    if (declared > maxTotalBytes) {
      throw packageTooLarge("ProductPack expands beyond the supported total size.", declared);
    }
    assertRatio(name, declaredBytes, compressedBytes);
  }

  /** Due for every piece that has been unpacked. */
  function consume(name: string, bytes: number, compressedBytes: number): void {
    const entryBytes = (unpackedOfEntry.get(name) ?? 0) + bytes;
    unpackedOfEntry.set(name, entryBytes);
    unpacked += bytes;
    if (entryBytes > maxEntryBytes) {
      throw entryTooLarge("ProductPack entry exceeded the extraction limit.", name, entryBytes);
    }
    if (unpacked > maxTotalBytes) {
      throw packageTooLarge("ProductPack exceeded the total extraction limit.", unpacked);
    }
    assertRatio(name, entryBytes, compressedBytes);
  }
}

function assertRatio(entryName: string, expandedBytes: number, compressedBytes: number): void {
  const ratio = expandedBytes / compressedBytes;
  if (expandedBytes < ratioCheckMinBytes || compressedBytes === 0 || ratio <= maxCompressionRatio) return;
  throw refusePackage("PRODUCTPACK_COMPRESSION_RATIO_LIMIT", "ProductPack entry has an unsafe compression ratio.", {
    entryName,
    expandedBytes,
    compressedBytes,
    ratio,
    maxRatio: maxCompressionRatio,
  });
}

const entryTooLarge = (message: string, entryName: string, bytes: number) =>
  refusePackage("PRODUCTPACK_ENTRY_SIZE_LIMIT", message, { entryName, bytes, maxBytes: maxEntryBytes });

const packageTooLarge = (message: string, bytes: number) =>
  refusePackage("PRODUCTPACK_EXPANDED_SIZE_LIMIT", message, { bytes, maxBytes: maxTotalBytes });
