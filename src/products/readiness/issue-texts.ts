/*
 * Gives an issue its label and message in the user's language. The issue's field picks a pair of
 * text keys, from one table for the product and from another for its variants. Where the language
 * is English or the field isn't in a table, the server's own words are passed through, so a new
 * kind of issue still shows something readable.
 */
import type { ReadinessIssue } from "../../../common/product/readiness.ts";
import { currentLanguage, type TextKey, translateKey } from "../../shell/i18n.ts";

/** What is checked, and what is said when it fails. A text that isn't translated is its own key. */
type IssueTexts = readonly [label: TextKey | "SKU", message: TextKey];

/**
 * Shared by four fields that have the same wording.
 */
const ATTRIBUTES = ["productPreview.edit.field.attributes", "productPreview.readiness.missing.attributes"] as const;

/** By the issue's field. */
const PRODUCT_TEXTS: Readonly<Record<string, IssueTexts>> = {
  title: ["productPreview.edit.field.title", "productPreview.readiness.missing.title"],
  description: ["productPreview.edit.field.description", "productPreview.readiness.missing.description"],
  sku: ["SKU", "productPreview.readiness.missing.sku"],
  brand: ["productPreview.edit.field.brand", "productPreview.readiness.missing.brand"],
  category: ["productPreview.edit.field.category", "productPreview.readiness.missing.category"],
  price: ["productPreview.edit.field.price", "productPreview.readiness.missing.price"],
  currency: ["productPreview.edit.field.currency", "productPreview.readiness.missing.currency"],
  stock: ["productPreview.edit.field.stock", "productPreview.readiness.missing.stock"],
  tags: ["productPreview.edit.field.tags", "productPreview.readiness.missing.tags"],
  main_image: ["productPreview.role.mainImage", "productPreview.readiness.missing.mainImage"],
  image_count: ["productPreview.oneLook.imageCount", "productPreview.readiness.missing.imageCount"],
  logistics: ["productPreview.edit.group.logistics", "productPreview.readiness.missing.logistics"],
  attributes: ATTRIBUTES,
  materials: ATTRIBUTES,
  item_specifics: ATTRIBUTES,
  condition: ATTRIBUTES,
};

/** By the end of the field, such as "variants.3.price". */
const VARIANT_TEXTS: Readonly<Record<string, IssueTexts>> = {
  price: ["productPreview.edit.field.price", "productPreview.readiness.missing.price"],
  sku: ["SKU", "productPreview.readiness.missing.sku"],
  stock: ["productPreview.edit.field.stock", "productPreview.readiness.missing.stock"],
  image: ["productPreview.variant.image", "productPreview.readiness.missing.generic"],
  price_range: ["productPreview.edit.field.price", "productPreview.variant.problem.price"],
  stock_range: ["productPreview.edit.field.stock", "productPreview.variant.problem.stock"],
  sku_unique: ["SKU", "productPreview.variant.problem.sku"],
};

/** The server says it in English. For the channels that the program knows itself, there are words in other languages. */
export function issueTexts({ field, label, message }: ReadinessIssue): { label: string; message: string } {
  // "variants.3.price" yields "price", while "title" doesn't match and yields undefined. The
  // pattern is anchored at both ends, so a deeper path such as "variants.3.price.min" isn't taken
  // for a variant's field either.
  const [, variantField] = /^variants\.\d+\.(\w+)$/.exec(field) ?? [];
  // The tables must stay apart, since "price" and "sku" occur in both and a variant may need other
  // words, as "image" does.
  const texts = variantField ? VARIANT_TEXTS[variantField] : PRODUCT_TEXTS[field];
  if (currentLanguage() === "en" || !texts) return { label, message };
  // Keeps the part of the server's label that tells which variant is meant, and drops its last
  // word, which the translated label replaces: "Variant 4 price" becomes "Variant 4 · " and then
  // the translated word for price. For a product's own field there is no prefix.
  const variant = variantField ? `${label.slice(0, label.lastIndexOf(" "))} · ` : "";
  return { label: variant + translateKey(texts[0]), message: translateKey(texts[1]) };
}
