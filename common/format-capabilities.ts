import table from "../format-capabilities.json" with { type: "json" };
import { isPlainRecord } from "./exact-record.ts";

export const VALID_TYPES = [
  "3d_model",
  "image",
  "video",
  "audio",
  "document",
  "spreadsheet",
  "archive",
  "font",
  "data",
  "ai_asset",
] as const;

/** The routes by which the page shows a file or makes its thumbnail. */
export const VALID_PREVIEWS = [
  "mesh",
  "three_mf",
  "backend_cad",
  "toolpath",
  "vector",
  "usd",
  "hint",
  "media",
  "document",
  "spreadsheet",
  "text",
  "none",
] as const;

type FormatAssetType = (typeof VALID_TYPES)[number];
export type PreviewKind = (typeof VALID_PREVIEWS)[number];

export interface FormatCapability {
  extension: string;
  assetType: FormatAssetType;
  recognition: string;
  viewer: PreviewKind;
  thumbnail: PreviewKind;
  mime: string;
}

const registry = loadRegistry(table);

/** Every known extension, in the order of the table. */
export const FORMAT_CAPABILITIES: readonly Readonly<FormatCapability>[] = Object.freeze([...registry.values()]);

/** What stands behind the last dot of a name, or the whole text when it has none, in the table's letters. */
export function extensionFrom(value?: unknown): string {
  const text = String(value ?? "").toLowerCase();
  return text.slice(text.lastIndexOf(".") + 1).replace(/[^a-z0-9_]/g, "");
}

export function capabilityForExtension(extension?: unknown): Readonly<FormatCapability> | null {
  return registry.get(extensionFrom(extension)) ?? null;
}

export const capabilityForFilename = capabilityForExtension;

export function isRegisteredExtension(extension?: unknown): boolean {
  return capabilityForExtension(extension) !== null;
}

export function isPreviewableExtension(extension?: unknown): boolean {
  return (capabilityForExtension(extension)?.viewer ?? "none") !== "none";
}

export function isThumbnailPreviewableExtension(extension?: unknown): boolean {
  return (capabilityForExtension(extension)?.thumbnail ?? "none") !== "none";
}

const SHAPES: readonly PreviewKind[] = ["mesh", "three_mf", "backend_cad", "usd"];

/** Whether the thumbnail of such a file shows the shape of a model, and not only a picture or a path. */
export function showsShape(filename?: unknown): boolean {
  return SHAPES.includes(capabilityForFilename(filename)?.thumbnail ?? "none");
}

/** Checks the whole table once, so that a bad row stops the program instead of a single preview. */
export function loadRegistry(data: unknown): Map<string, Readonly<FormatCapability>> {
  if (!isPlainRecord(data) || data.schemaVersion !== 1 || !Array.isArray(data.formats)) {
    throw new Error("format_registry_schema");
  }
  const entries = new Map<string, Readonly<FormatCapability>>();
  for (const row of data.formats) {
    if (!isFormatRow(row)) throw new Error("format_registry_row");
    const { assetType, recognition, viewer, thumbnail, mime } = row;
    for (const extension of row.extensions) {
      if (typeof extension !== "string" || !/^[a-z0-9_]+$/.test(extension) || entries.has(extension)) {
        throw new Error("format_registry_extension");
      }
      const entry = { extension, assetType, recognition, viewer, thumbnail, mime: mime || "application/octet-stream" };
      entries.set(extension, Object.freeze(entry));
    }
  }
  return entries;
}

type FormatRow = Omit<FormatCapability, "extension"> & { extensions: unknown[] };

function isFormatRow(row: unknown): row is FormatRow {
  if (!isPlainRecord(row)) return false;
  const isOneOf = (list: readonly string[], value: unknown) => typeof value === "string" && list.includes(value);
  return (
    isOneOf(VALID_TYPES, row.assetType) &&
    isOneOf(VALID_PREVIEWS, row.viewer) &&
    isOneOf(VALID_PREVIEWS, row.thumbnail) &&
    Array.isArray(row.extensions) &&
    row.extensions.length > 0
  );
}
