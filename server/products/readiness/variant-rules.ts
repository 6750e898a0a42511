/*
 * Runs a fixed table of rules over a product's variants and yields one result for each rule that
 * applies, passed or not, with its weight. Facts that need more than one variant, such as how
 * often an SKU occurs, are gathered once before the loop. The caller takes results one at a time
 * and calls describe for those it wants to show.
 */
import type { ProductPackRecord } from "../../../common/product/product-record.ts";
import type { ProductVariant } from "../../../common/product/product-variants.ts";
import type { ReadinessIssue, ReadinessSeverity } from "../../../common/product/readiness.ts";

/** What every channel asks of each variant. */
interface VariantRule {
  /** The end of the issue's field. */
  name: string;
  /**
   * The input to which the issue leads. Several rules can share it: price and price_range both
   * point at "price".
   */
  field: "price" | "sku" | "stock" | "image";
  label: string;
  weight: number;
  severity: ReadinessSeverity;
  /** Goes on with what the variant is called. */
  message: string;
  /** Without it, the rule is for every variant. */
  isAsked?: (variant: ProductVariant) => boolean;
  /**
   * Runs only after isAsked has let the variant through, which is what makes the "!" in the range
   * and SKU rules hold.
   */
  test: (variant: ProductVariant, all: VariantFacts) => boolean;
}

/** What a rule has to know of the other variants, and of the pictures. */
interface VariantFacts {
  /**
   * Keyed by the SKU in lower case.
   */
  skuCounts: ReadonlyMap<string, number>;
  /**
   * May hold undefined, from a variant picture that names no SKU.
   */
  picturedSkus: ReadonlySet<string | undefined>;
}

/** A rule that one variant passes or fails. */
interface CheckedVariantRule {
  weight: number;
  severity: ReadinessSeverity;
  isPassed: boolean;
  describe: () => ReadinessIssue;
}

/**
 * Presence and range are separate rules, so one flaw isn't counted twice: a variant without a
 * price fails "price" and isn't asked for "price_range". A variant with price, stock and SKU meets
 * all seven rules, one with none of them just four.
 */
const VARIANT_RULES: readonly VariantRule[] = [
  {
    name: "price",
    field: "price",
    label: "price",
    weight: 4,
    severity: "required",
    message: "Add a price for",
    test: ({ price }) => price !== undefined,
  },
  {
    name: "sku",
    field: "sku",
    label: "SKU",
    weight: 2,
    severity: "warning",
    message: "Add an SKU for",
    test: ({ sku }) => sku !== undefined,
  },
  {
    name: "stock",
    field: "stock",
    label: "stock",
    weight: 2,
    severity: "warning",
    message: "Add stock for",
    test: ({ stock }) => stock !== undefined,
  },
  {
    name: "image",
    field: "image",
    label: "image",
    weight: 1,
    severity: "suggestion",
    message: "Link a variant image for",
    // The check for undefined is needed: a picture without an SKU puts undefined into the set, and
    // each variant without an SKU would then pass as pictured.
    test: ({ image, sku }, { picturedSkus }) => Boolean(image) || (sku !== undefined && picturedSkus.has(sku)),
  },
  {
    name: "price_range",
    field: "price",
    label: "price",
    weight: 4,
    severity: "required",
    message: "Use a non-negative price for",
    isAsked: ({ price }) => price !== undefined,
    test: ({ price }) => price! >= 0,
  },
  {
    name: "stock_range",
    field: "stock",
    label: "stock",
    weight: 3,
    severity: "required",
    message: "Use a non-negative whole-number stock for",
    isAsked: ({ stock }) => stock !== undefined,
    // 0 passes, 2.5 and -1 fail.
    test: ({ stock }) => stock! >= 0 && Number.isInteger(stock),
  },
  {
    name: "sku_unique",
    field: "sku",
    label: "SKU",
    weight: 3,
    severity: "required",
    message: "Use a unique SKU for",
    isAsked: ({ sku }) => sku !== undefined,
    // "L1" and "l1" are counted together as 2, so both variants fail and each gets its own issue.
    test: ({ sku }, { skuCounts }) => skuCounts.get(sku!.toLowerCase()) === 1,
  },
];

/** Goes through all variants; a description is made only of the issues that somebody wants to see. */
export function* checkVariants({ variants = [], media = [] }: ProductPackRecord): Generator<CheckedVariantRule> {
  const facts: VariantFacts = {
    skuCounts: countSkus(variants),
    picturedSkus: new Set(media.filter(({ role }) => role === "variant_image").map(({ variantSku }) => variantSku)),
  };
  for (const [index, variant] of variants.entries()) {
    for (const rule of VARIANT_RULES) {
      // Compared with false on purpose: a rule without isAsked gives undefined here and has to go
      // on.
      if (rule.isAsked?.(variant) === false) continue;
      const { weight, severity } = rule;
      yield {
        weight,
        severity,
        isPassed: rule.test(variant, facts),
        describe: () => describeIssue(rule, variant, index),
      };
    }
  }
}

function countSkus(variants: readonly ProductVariant[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { sku } of variants) {
    if (sku !== undefined) counts.set(sku.toLowerCase(), (counts.get(sku.toLowerCase()) ?? 0) + 1);
  }
  return counts;
}

function describeIssue(
  { name, field, label, severity, message }: VariantRule,
  { title, sku = "" }: ProductVariant,
  index: number,
): ReadinessIssue {
  // The first variant without title and SKU is called "Variant 1", while its field counts from 0:
  // "variants.0.price" with the message "Add a price for Variant 1".
  const identity = title || sku || `Variant ${index + 1}`;
  return {
    field: `variants.${index}.${name}`,
    label: `${identity} ${label}`,
    severity,
    message: `${message} ${identity}`,
    fixAction: "variant",
    target: { kind: "variant", field, index, sku },
  };
}
