import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { compact } from "../../../common/product/loose-values.ts";

/** What a product may be without. */
const PRODUCT_METADATA_CLEARABLE_FIELDS = [
  "sku",
  "description",
  "brand",
  "shopName",
  "category",
  "price",
  "currency",
  "stock",
  "tags",
  "attributes",
  "sourceUrl",
  "logistics.weightG",
  "logistics.dimensions",
  "logistics.shipsFrom",
];

/** All the names under which a value is looked for, in the logistics or at the top: it would come back from there. */
const NAMES: Readonly<Record<string, readonly string[]>> = {
  description: ["description", "copy", "copyText"],
  "logistics.weightG": ["weightG", "weight"],
  "logistics.dimensions": ["dimensions"],
  "logistics.shipsFrom": ["shipsFrom"],
};

/** A product's stored record without some fields, and which of the wanted ones these are. */
export function clearProductMetadataFields(record: unknown, requested: readonly string[]) {
  const fields = [...new Set(requested)].filter((field) => PRODUCT_METADATA_CLEARABLE_FIELDS.includes(field));
  const names = fields.flatMap((field) => NAMES[field] ?? field);
  const { logistics, ...properties } = without(recordOrEmpty(record), names);
  return { fields, properties: compact({ ...properties, logistics: without(recordOrEmpty(logistics), names) }) };
}

/** Those of the logistics that a change names at its top level. What is stored inside would be found before them. */
export function logisticsAtTopLevel(metadata: UnknownRecord): string[] {
  const isNamed = (name: string) => Object.hasOwn(metadata, name);
  return Object.keys(NAMES).filter((field) => field.startsWith("logistics.") && NAMES[field]!.some(isNamed));
}

function without(record: UnknownRecord, names: readonly string[]): UnknownRecord {
  return Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name)));
}
