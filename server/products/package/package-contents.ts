import { isPlainRecord, recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { firstText } from "../../../common/product/loose-values.ts";
import { DAMAGED_ENTRY } from "../../files/archive-on-disk.ts";
import { ENTRY_TOO_LARGE, openLargeArchive, type StreamedEntry } from "../../files/archive-reader.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { normalizeArchiveEntryName } from "./entry-name.ts";
import { createProductPackExpansionBudget } from "./expansion-budget.ts";
import { parseChecksumsSha256, productPackExpectedChecksum } from "./package-checksums.ts";
import { checksumMismatch, refusePackage } from "./package-refusal.ts";

/** What a package says of itself and of its product. */
export interface ProductPackContents {
  manifest: UnknownRecord;
  product: UnknownRecord;
  checksums: UnknownRecord;
  /** Whether it has any; those of older packages don't. */
  hasChecksums: boolean;
  /** The product's files, in the package's order. What systems put beside them is left out. */
  assets: ProductPackAsset[];
}

export interface ProductPackAsset {
  /** With forward slashes. */
  name: string;
  /** What the package says. */
  bytes: number;
  /** The digest that the content has to have; empty when the package gives none. */
  expectedSha256: string;
}

/** By their names with forward slashes, without folders. */
type Entries = ReadonlyMap<string, StreamedEntry>;

export interface OpenedPackage {
  contents: ProductPackContents;
  entries: Entries;
}

const MIB = 1024 ** 2;
const MAX_METADATA_BYTES = 16 * MIB;
/** For the names of all entries: enough for as many as there may be. */
const MAX_LIST_BYTES = 64 * MIB;

const metadataTooLarge = (detail: { entryName?: string; bytes?: number; maxBytes: number }) =>
  refusePackage("PRODUCTPACK_METADATA_TOO_LARGE", "ProductPack metadata is too large.", detail);

/** Opens a package and refuses it when its names or the sizes that it gives are unsafe. Its files aren't read yet. */
export async function openPackage(filePath: string): Promise<OpenedPackage> {
  const budget = createProductPackExpansionBudget();
  const archive = await openLargeArchive(filePath, (list) => {
    budget.assertEntryCount(list.entries);
    if (list.bytes > MAX_LIST_BYTES) throw metadataTooLarge({ bytes: list.bytes, maxBytes: MAX_LIST_BYTES });
  });
  const entries = indexEntries(archive.entries);
  for (const [name, { expandedBytes, compressedBytes }] of entries) {
    budget.assertEntry(name, expandedBytes, compressedBytes);
  }
  return { entries, contents: await readContents(entries) };
}

function indexEntries(stored: readonly StreamedEntry[]): Entries {
  const entries = new Map<string, StreamedEntry>();
  for (const entry of stored) {
    if (entry.isDirectory) continue;
    const name = normalizeArchiveEntryName(entry.name);
    if (entries.has(name)) {
      throw refusePackage("PRODUCTPACK_DUPLICATE_ENTRY", "ProductPack contains duplicate entry names.", {
        entryName: name,
      });
    }
    entries.set(name, entry);
  }
  return entries;
}

async function readContents(entries: Entries): Promise<ProductPackContents> {
  const manifest = recordOrEmpty(await readJson(entries, "manifest.json"));
  const entryPoints = recordOrEmpty(manifest.entrypoints);
  const nameOf = (key: string, usual: string) => normalizeArchiveEntryName(firstText(entryPoints[key]) ?? usual);
  const product = await readJson(entries, nameOf("product", "product.json"));
  if (!isPlainRecord(product)) throw refusePackage("PRODUCTPACK_INVALID", "product.json is missing or invalid.");

  const record = nameOf("checksums", "checksums.json");
  const list = nameOf("checksumsSha256", "checksums.sha256");
  const json = await readJson(entries, record);
  const checksums = isPlainRecord(json) ? json : parseChecksumsSha256(await readText(entries, list));
  const assets = [...entries]
    .filter(([name]) => name.startsWith("assets/") && !isIgnorableImportPath(name))
    .map(([name, { expandedBytes: bytes }]) => {
      return { name, bytes, expectedSha256: productPackExpectedChecksum(checksums, name) };
    });
  return { manifest, product, checksums, hasChecksums: entries.has(record) || entries.has(list), assets };
}

/** Undefined for an entry that is missing or no JSON. */
async function readJson(entries: Entries, name: string): Promise<unknown> {
  const text = await readText(entries, name);
  try {
    return JSON.parse(text);
  } catch {
    return undefined; // whoever asks knows what to do without it
  }
}

/** Empty for an entry that is missing. */
async function readText(entries: Entries, entryName: string): Promise<string> {
  try {
    const content = await entries.get(entryName)?.read(MAX_METADATA_BYTES);
    return content?.toString() ?? "";
  } catch (error) {
    const { code, detail } = error as { code?: string; detail?: { bytes: number } };
    if (code === DAMAGED_ENTRY) throw checksumMismatch({ entryName });
    if (code === ENTRY_TOO_LARGE) {
      throw metadataTooLarge({ entryName, bytes: detail?.bytes, maxBytes: MAX_METADATA_BYTES });
    }
    throw error;
  }
}
