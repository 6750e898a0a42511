/*
 * Turns the loosely filled fields of a record into short texts for the overview. Empty parts are
 * dropped before joining, so no separator is left hanging, and a result without parts is an empty
 * text. The variant functions share one fallback, the summary in words, for records without a
 * list.
 */
import { recordOrEmpty } from "../../../common/exact-record.ts";
import { firstText, textOf } from "../../../common/product/loose-values.ts";
import type { ProductPackRecord } from "../../../common/product/product-record.ts";

// What a product's record says, in one line each; empty when it says nothing.

const NAMED_VARIANTS = 4;
const MATERIAL_NAMES = ["material", "materials", "Material", "Materials"];

/** Older products only say in words which variants they have. */
export function firstVariants({ variants = [], variantSummary }: ProductPackRecord): string {
  // The attribute values serve only when both title and sku are missing: a color "Red" and a size
  // "M" give "Red M".
  const names = variants.slice(0, NAMED_VARIANTS).map(({ title, sku, attributes }) => {
    return (
      title ??
      sku ??
      Object.values(attributes ?? {})
        .map(textOf)
        .join(" ")
    );
  });
  return names.filter(Boolean).join(" / ") || textOf(variantSummary);
}

export function variantCount({ variants = [], variantSummary }: ProductPackRecord): number {
  return variants.length || (textOf(variantSummary) ? 1 : 0);
}

export function describeVariants(record: ProductPackRecord): string {
  // Six variants give four names and " +2". A summary in words counts as one, so the difference is
  // negative and nothing is added.
  const others = variantCount(record) - NAMED_VARIANTS;
  return firstVariants(record) + (others > 0 ? ` +${others}` : "");
}

export function describePrice({ price, currency, sourceCost, sourceCurrency }: ProductPackRecord): string {
  const cost = amountIn(sourceCost, sourceCurrency);
  return [amountIn(price, currency), cost && `${cost} source`].filter(Boolean).join(" · ");
}

export function describeLogistics({ logistics = {} }: ProductPackRecord): string {
  const { weightG, dimensions, shipsFrom } = logistics;
  // Tests for truth, so a weight of 0 is left out like a missing one. 250 and "Spain" give "250 g
  // · ships from Spain".
  return [weightG && `${weightG} g`, dimensions, shipsFrom && `ships from ${shipsFrom}`].filter(Boolean).join(" · ");
}

export function productMaterial({ attributes, material }: ProductPackRecord): string {
  // The attributes are searched in the order of MATERIAL_NAMES, and the record's own material
  // comes last.
  return firstText(...MATERIAL_NAMES.map((name) => recordOrEmpty(attributes)[name]), material) ?? "";
}

function amountIn(amount: unknown, currency: unknown): string {
  // Without an amount the result is empty, even if there is a currency; without a currency the
  // amount stands alone.
  return textOf(amount) && [amount, currency].map(textOf).filter(Boolean).join(" ");
}
