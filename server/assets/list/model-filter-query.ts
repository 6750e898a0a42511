import type { Database } from "better-sqlite3";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { fallbackCoverUrl } from "../../../common/fallback-cover.ts";
import { parseArr } from "../../db/asset-record.ts";

const MAX_VALUES = 100;
const MAX_VALUE_LENGTH = 128;

export type FileState = "local" | "remote" | "none";

/** A condition for statements that read `models`. */
export const HAS_FILE_ROW = "EXISTS (SELECT 1 FROM model_files WHERE modelId = models.id)";
const HAS_LOCAL_FILE_ROW = `EXISTS (
  SELECT 1 FROM model_files WHERE modelId = models.id AND downloaded = 1 AND localName <> ''
)`;

/** The ids of all assets without files. Asked once for a statement, which is much faster than for each asset. */
const WITHOUT_FILE_ROWS = "SELECT id FROM models EXCEPT SELECT modelId FROM model_files";

const FILE_STATE_CONDITIONS: Record<FileState, string> = {
  local: HAS_LOCAL_FILE_ROW,
  remote: `(${HAS_FILE_ROW} AND NOT ${HAS_LOCAL_FILE_ROW})`,
  none: `NOT ${HAS_FILE_ROW}`,
};

/** Adds the SQL functions that the conditions below and the facets call. */
export function registerModelFilters(db: Database): void {
  db.function("has_fallback_cover", { deterministic: true }, (folder, files) =>
    fallbackCoverUrl(folder as string | null, parseArr(files as string | null)) ? 1 : 0,
  );
  db.function("legacy_file_formats", { deterministic: true }, (files) =>
    JSON.stringify(listedFormats(parseArr(files as string | null))),
  );
}

/** The values of a query key that may be repeated or hold several values, separated by commas. */
export function normalizeMultiValue(input: unknown, { lowercase = true, stripLeadingDots = false } = {}): string[] {
  const raw: unknown[] = Array.isArray(input) ? input : String(input ?? "").split(",");
  const values = raw.slice(0, MAX_VALUES).map((item) => {
    let value = String(item ?? "").trim();
    if (lowercase) value = value.toLowerCase();
    if (stripLeadingDots) value = value.replace(/^\.+/, "");
    return value.slice(0, MAX_VALUE_LENGTH);
  });
  return [...new Set(values.filter(Boolean))];
}

// Each builder adds a fixed condition text and its values, and answers the values that it used.

export function appendSourceFilter(conds: string[], params: unknown[], input: unknown): string[] {
  // Callers may name a source as they like, and the facet shows it as it is stored.
  const values = [...normalizeMultiValue(input), ...normalizeMultiValue(input, { lowercase: false })];
  return appendOneOf(conds, params, "models.source", [...new Set(values)]);
}

export function appendAssetTypeFilter(conds: string[], params: unknown[], input: unknown): string[] {
  return appendOneOf(conds, params, "models.assetType", normalizeMultiValue(input));
}

export function appendFileFormatFilter(conds: string[], params: unknown[], input: unknown): string[] {
  const formats = normalizeMultiValue(input, { stripLeadingDots: true });
  if (formats.length === 0) return formats;
  const list = placeholders(formats);
  conds.push(`(
    models.id IN (SELECT modelId FROM model_files WHERE fileType IN (${list}))
    OR (models.id IN (${WITHOUT_FILE_ROWS}) AND models.files <> '[]' AND EXISTS (
      SELECT 1 FROM json_each(legacy_file_formats(models.files)) WHERE value IN (${list})
    ))
  )`);
  params.push(...formats, ...formats);
  return formats;
}

export function appendFileStateFilter(conds: string[], _params: unknown[], input: unknown): FileState[] {
  const states = normalizeMultiValue(input).filter((value) => Object.hasOwn(FILE_STATE_CONDITIONS, value));
  if (states.length > 0) {
    conds.push(`(${states.map((state) => FILE_STATE_CONDITIONS[state as FileState]).join(" OR ")})`);
  }
  return states as FileState[];
}

export function appendCoverStateFilter(conds: string[], input: unknown): void {
  if (!normalizeMultiValue(input).includes("missing")) return;
  conds.push("((models.cover IS NULL OR models.cover = '') AND has_fallback_cover(models.folder, models.files) = 0)");
}

/** Adds "the expression is one of the values", when there are any. */
function appendOneOf<Value extends string | number>(
  conds: string[],
  params: unknown[],
  expression: string,
  values: Value[],
): Value[] {
  if (values.length > 0) {
    conds.push(`${expression} IN (${placeholders(values)})`);
    params.push(...values);
  }
  return values;
}

export function placeholders(values: readonly unknown[]): string {
  return values.map(() => "?").join(", ");
}

function listedFormats(files: unknown[]): string[] {
  const formats = files.filter(isPlainRecord).map((file) => {
    const name = String(file.name || file.localName || file.archivePath || "");
    return /\.([a-z0-9]+)$/i.exec(name)?.[1]?.toLowerCase();
  });
  return [...new Set(formats.filter((format) => format !== undefined))];
}

/** Older assets and imports of addresses have no file rows; only their file list tells their formats. */
export function countListedFormats(db: Database, assetIds: string[]): [format: string, assets: number][] {
  if (assetIds.length === 0) return [];
  return db
    .prepare(`
      SELECT format.value, COUNT(*)
      FROM models, json_each(legacy_file_formats(models.files)) AS format
      WHERE models.id IN (SELECT value FROM json_each(?)) AND models.files <> '[]'
      GROUP BY format.value
    `)
    .raw()
    .all(JSON.stringify(assetIds)) as [string, number][];
}
