/*
 * Names the asset contracts and reduces a request to the fields that may be edited. One table of
 * coercions yields the patch's type, its field list and the conversion itself, so a field added
 * there takes effect in all three.
 */
import { isPlainRecord } from "./exact-record.ts";

export const ASSET_API_CONTRACT = "plivora.asset.v1";
export const ASSET_IMPORT_CONTRACT = "plivora.asset-import.v1";
export const ASSET_REMOTE_CONTRACT = "plivora.asset-remote.v1";

type Coerce<Value> = (value: unknown) => Value;

const nullOr =
  <Value>(coerce: Coerce<Value>): Coerce<Value | null> =>
  (value) =>
    value === null ? null : coerce(value);
const textOrNull = nullOr(String);
const truthyTextOrNull = (value: unknown) => (value ? String(value) : null);

/** What a caller may change of an asset, and how each value is brought into its column's form. */
const PATCH_COERCIONS = {
  name: textOrNull,
  tags: (value: unknown) => (Array.isArray(value) ? value.map(String) : []),
  collectionId: truthyTextOrNull,
  rating: nullOr(clampRating),
  notes: textOrNull,
  status: leadingInteger,
  isFavorite: Boolean,
  colorLabel: truthyTextOrNull,
  assetType: textOrNull,
  thumbnailPath: textOrNull,
};

type ModelPatchField = keyof typeof PATCH_COERCIONS;
export type ModelPatch = { [Field in ModelPatchField]?: ReturnType<(typeof PATCH_COERCIONS)[Field]> };

export const MODEL_PATCH_FIELDS = Object.freeze(Object.keys(PATCH_COERCIONS) as ModelPatchField[]);

/** The editable fields of a request, each coerced; nothing is refused and everything else is ignored. */
export function normalizeModelPatch(input: unknown): ModelPatch {
  if (!isPlainRecord(input)) return {};
  // Undefined means not given and is dropped, while null reaches the coercion, where a rating
  // stays null but a status becomes 2.
  const given = MODEL_PATCH_FIELDS.filter((field) => input[field] !== undefined);
  return Object.fromEntries(given.map((field) => [field, PATCH_COERCIONS[field](input[field])]));
}

export function setAssetContractHeader(response: { setHeader(name: string, value: string): unknown }): void {
  response.setHeader("X-Plivora-Asset-Contract", ASSET_API_CONTRACT);
}

function clampRating(value: unknown): number {
  const rating = Number(value);
  // Fractions are kept, so 4.5 stays 4.5; NaN and both infinities give 0 rather than a bound.
  return Number.isFinite(rating) ? Math.min(5, Math.max(0, rating)) : 0;
}

function leadingInteger(value: unknown): number {
  // Parsing stops at the first character that is no digit: "3.9" gives 3 and "4x" gives 4. Text
  // without a leading number, such as "null", falls back to 2.
  const status = Number.parseInt(String(value), 10);
  return Number.isNaN(status) ? 2 : status;
}
