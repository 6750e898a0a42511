export const COLLECTOR_ID = "productpack-collector";
export const COLLECTOR_VERSION = "0.1.0";

/** What the collector must never be allowed: it only sees what the user opens. */
export const FORBIDDEN_DEFAULT_PERMISSIONS = [
  "cookies",
  "browsingData",
  "webRequest",
  "declarativeNetRequest",
  "host_permissions",
] as const;

/** Where a field can come from, the most trusted source first. */
export const FIELD_PRIORITY = [
  "adapter",
  "network-capture",
  "page-bridge",
  "platform-json",
  "jsonld",
  "state",
  "opengraph",
  "dom",
  "manual",
] as const;

/**
 * More pictures or attachments of a page aren't looked at. Only a page that wants to keep the program busy has so many.
 */
export const MOST_MEDIA = 5000;

/** What one reader has found on a page, or several together: then it has no `source`. */
export interface ReaderResult {
  source?: string;
  fields: Record<string, unknown>;
  media: MediaItem[];
  attachments?: MediaItem[];
  fieldSources: Record<string, FieldSource>;
  warnings: string[];
}

/** Where a field's value was found. */
export interface FieldSource {
  source: string;
  path?: string;
  /** From 0 to 1. */
  confidence: number;
}

/** A picture, video or document of a product. Readers give its address as `url`. */
export interface MediaItem {
  url?: string;
  src?: string;
  path?: string;
  originalUrl?: string;
  alt?: string;
  name?: string;
  id?: string;
  role?: string;
  kind?: string;
  source?: string;
  width?: number;
  height?: number;
  index?: number;
}

/** The result of a reader that has found nothing, and may say why. */
export function emptyRawProduct(source = "unknown", ...warnings: string[]): ReaderResult {
  return { source, fields: {}, media: [], attachments: [], fieldSources: {}, warnings };
}

/** The sources of all fields that have a value. */
export function fieldSourcesOf(
  fields: Record<string, unknown>,
  sourceOf: (name: string) => FieldSource,
  hasValue: (value: unknown) => boolean = (value) => !isEmptyValue(value),
): Record<string, FieldSource> {
  const filled = Object.entries(fields).filter(([, value]) => hasValue(value));
  return Object.fromEntries(filled.map(([name]) => [name, sourceOf(name)]));
}

/** Whether a value says nothing. Zero and false do say something. */
export function isEmptyValue(value: unknown): boolean {
  if (value === undefined || value === null || value === "") return true;
  return typeof value === "object" && Object.keys(value).length === 0;
}
