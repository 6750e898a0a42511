import { capabilityForFilename, extensionFrom, FORMAT_CAPABILITIES, VALID_TYPES } from "./format-capabilities.ts";

export const ALL_ASSET_TYPES = Object.freeze([...VALID_TYPES, "product", "other"] as const);
export type AssetType = (typeof ALL_ASSET_TYPES)[number];

/** Without a prototype: a file named "x.constructor" must find nothing here. */
function mapByExtension<Value>(read: (capability: (typeof FORMAT_CAPABILITIES)[number]) => Value) {
  const entries = FORMAT_CAPABILITIES.map((entry) => [entry.extension, read(entry)]);
  return Object.freeze(Object.assign(Object.create(null), Object.fromEntries(entries)));
}

export const EXT_MAP: Readonly<Record<string, AssetType>> = mapByExtension((entry) => entry.assetType);
export const MIME_MAP: Readonly<Record<string, string>> = mapByExtension((entry) => entry.mime);

const PRODUCT_ENDINGS = [".product.json", ".sku.json", ".listing.json"];

/** Of several files, the one whose type stands first here names the asset's type. */
const TYPE_PRIORITY: readonly AssetType[] = [
  "3d_model",
  "product",
  "video",
  "audio",
  "document",
  "spreadsheet",
  "image",
  "font",
  "archive",
  "data",
  "ai_asset",
  "other",
];

/** Takes an extension with or without its dot, or a whole file name. */
export function extToType(ext?: unknown): AssetType {
  return capabilityForFilename(ext)?.assetType ?? "other";
}

export function extToMime(ext?: unknown): string {
  return capabilityForFilename(ext)?.mime ?? "application/octet-stream";
}

export function fileToType(filename?: string | null): AssetType {
  const name = (filename ?? "").toLowerCase();
  return PRODUCT_ENDINGS.some((ending) => name.endsWith(ending)) ? "product" : extToType(name);
}

export const fileToMime = extToMime;

/** The kind that a file row stores; it need not be a known format. */
export function extToFileType(ext?: unknown): string {
  return extensionFrom(ext) || "bin";
}

type NamedFile = string | { name?: string | null; localName?: string | null };

/** The asset type that a list of file names or file records adds up to. */
export function inferFromFiles(files?: readonly NamedFile[] | null): AssetType {
  const nameOf = (file: NamedFile) => (typeof file === "string" ? file : file.name || file.localName);
  const found = new Set((files ?? []).map((file) => fileToType(nameOf(file))));
  return TYPE_PRIORITY.find((type) => found.has(type)) ?? "other";
}
