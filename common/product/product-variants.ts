/*
 * Brings variants from shops and people into one form, and separately lists what is wrong with the
 * values as given. Both start from a loose list, and neither calls the other: normalizing silently
 * drops an amount that can't be read, so such a fault can only be found in the list before it is
 * normalized.
 */
import { recordOrEmpty, type UnknownRecord } from "../exact-record.ts";
import { compact, firstText, listOf, numberOf, textOf } from "./loose-values.ts";

/** One choice of a product, such as a colour in a size. */
export interface ProductVariant {
  id?: string;
  title?: string;
  sku?: string;
  price?: number;
  stock?: number;
  image?: string;
  attributes?: UnknownRecord;
  [extension: string]: unknown;
}

/** What can't be stored of a variant. */
export interface ProductVariantIssue {
  code: "not_finite" | "negative" | "not_integer" | "duplicate_sku";
  field: "price" | "stock" | "sku";
  /**
   * Counts from 0 in the list as given; normalizeVariants drops empty variants, so positions in
   * its result may differ.
   */
  index: number;
  target: { kind: "variant"; field: ProductVariantIssue["field"]; index: number; sku?: string };
  /** The first variant with the same SKU. */
  duplicateOf?: number;
}

/**
 * A variant with no field left, such as { label: "" }, is dropped.
 */
export function normalizeVariants(value: unknown): ProductVariant[] {
  return listOf(value)
    .map((given) => normalizeVariant(recordOrEmpty(given)))
    .filter((variant) => Object.keys(variant).length > 0);
}

export function validateProductVariantSchema(value: unknown): ProductVariantIssue[] {
  // Shared by all variants of one call and filled in list order, so a repeated SKU points back to
  // its first holder.
  const firstWithSku = new Map<string, number>();
  return listOf(value).flatMap((given, index) => {
    const variant = recordOrEmpty(given);
    return [...amountIssues(variant, index), ...skuIssues(textOf(variant.sku), index, firstWithSku)];
  });
}

/** Shops have names of their own for some fields; those aren't kept beside ours. */
function normalizeVariant({
  name,
  label,
  imageUrl,
  image_url,
  featured_image,
  inventoryQuantity,
  inventory_quantity,
  ...variant
}: UnknownRecord): ProductVariant {
  // The given fields come first so that the normalized ones replace them; those that come out
  // undefined are removed by compact.
  return compact({
    ...variant,
    id: firstText(variant.id),
    title: firstText(variant.title, name, label),
    sku: firstText(variant.sku),
    price: numberOf(variant.price),
    stock: numberOf(variant.stock ?? inventoryQuantity ?? inventory_quantity),
    image: firstText(variant.image, imageUrl, image_url, recordOrEmpty(featured_image).src),
    attributes: recordOrEmpty(variant.attributes),
  });
}

function amountIssues(variant: UnknownRecord, index: number): ProductVariantIssue[] {
  return (["price", "stock"] as const).flatMap((field) => {
    const code = amountFault(variant[field], field === "stock");
    return code ? [{ code, field, index, target: { kind: "variant", field, index } }] : [];
  });
}

function amountFault(value: unknown, isWhole: boolean) {
  if (value === undefined || value === null || value === "") return null;
  const amount = numberOf(value);
  if (amount === undefined) return "not_finite";
  if (amount < 0) return "negative";
  return isWhole && !Number.isInteger(amount) ? "not_integer" : null;
}

function skuIssues(sku: string, index: number, firstWithSku: Map<string, number>): ProductVariantIssue[] {
  if (!sku) return [];
  // Case is ignored: " a1 " arrives trimmed and is stored as "a1", so a later "A1" is a duplicate
  // of it.
  const duplicateOf = firstWithSku.get(sku.toLocaleLowerCase());
  if (duplicateOf === undefined) {
    firstWithSku.set(sku.toLocaleLowerCase(), index);
    return [];
  }
  const target = { kind: "variant", field: "sku", index, sku } as const;
  return [{ code: "duplicate_sku", field: "sku", index, target, duplicateOf }];
}
