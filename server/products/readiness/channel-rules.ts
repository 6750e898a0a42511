/*
 * Holds what the program's own channels ask of a product, as tables of weighted rules, and the
 * small tests that these are built from. A rule pairs a yes-or-no test with the words and the
 * severity of the issue that a failure gives; scoring and collecting are left to the caller. The
 * tests read a normalized product and the roles of its pictures, change nothing and keep no state.
 * Weights are relative within one channel and needn't add up to 100. The order within a table
 * matters, because issues are numbered and listed in it.
 */
import { recordOrEmpty } from "../../../common/exact-record.ts";
import { textOf } from "../../../common/product/loose-values.ts";
import type { ProductMediaRole } from "../../../common/product/product-media.ts";
import type { ProductPackRecord } from "../../../common/product/product-record.ts";
import type { ReadinessSeverity } from "../../../common/product/readiness.ts";

/** A test of a product; the roles are those of all its pictures. */
type Test = (product: ProductPackRecord, pictureRoles: readonly ProductMediaRole[]) => boolean;

/** One thing that a channel asks of a product. */
export interface ReadinessRule {
  /** Names the field, the part of the product or the action by which the issue is mended. */
  field: string;
  label: string;
  /**
   * Answers just yes or no, so a rule that is half met earns nothing of its weight.
   */
  test: Test;
  /** Its share of the score. */
  weight: number;
  message: string;
  /**
   * "required" becomes an error and blocks the channel, "warning" leaves it at "needs_work". The
   * score doesn't look at this: a failed warning costs its full weight, too.
   */
  severity: ReadinessSeverity;
}

/** What each of the program's own channels asks, in the order in which the issues are shown. */
export const CORE_CHANNEL_RULES: Readonly<Record<string, readonly ReadinessRule[]>> = {
  generic: [
    rule("title", "Title", 14, "Add a product title", hasTitle),
    rule("description", "Description", 14, "Add a reusable product description", hasDescription),
    mainImageRule(14),
    minImagesRule(1, 10, "Add at least one product image"),
    rule("price", "Price", 10, "Add a product price", hasPrice),
    rule("currency", "Currency", 6, "Set a currency", has("currency")),
    rule("sku", "SKU", 6, "Add a SKU for tracking", has("sku"), "warning"),
    rule("logistics", "Logistics", 8, "Add at least weight for shipping estimates", hasLogistics("weightG")),
  ],
  shopify: [
    rule("title", "Title", 16, "Shopify needs product title", hasTitle),
    rule("description", "Body HTML", 16, "Add product body/description", hasDescription),
    rule("brand", "Vendor", 10, "Add brand/vendor", has("brand", "vendor", "shopName")),
    rule("tags", "Tags", 8, "Add tags for Shopify collections/search", hasTags(1)),
    mainImageRule(14),
    minImagesRule(1, 10, "Need at least 1 images"),
    rule("price", "Variant price", 10, "Add variant price", hasPrice),
    rule("sku", "Variant SKU", 6, "Add SKU for inventory tracking", hasAnySku, "warning"),
    rule("currency", "Currency", 4, "Set currency", has("currency"), "warning"),
  ],
  etsy: [
    rule("title", "Title", 14, "Add an Etsy listing title", hasTitle),
    rule("description", "Description", 14, "Add listing description", hasDescription),
    rule("tags", "Tags", 12, "Add at least 3 Etsy tags", hasTags(3)),
    rule("price", "Price", 10, "Add price", hasPrice),
    mainImageRule(12),
    minImagesRule(5, 12, "Etsy performs better with at least 5 images"),
    rule("materials", "Materials", 8, "Add material attributes", hasAttribute("material", "materials")),
    rule("category", "Category", 8, "Choose a category", has("category")),
    rule("logistics", "Shipping fields", 10, "Add weight and ships-from", hasLogistics("weightG", "shipsFrom")),
  ],
  ebay: [
    rule("title", "Title", 15, "Add eBay listing title", hasTitle),
    rule("description", "Description", 15, "Add listing description", hasDescription),
    rule("category", "Category", 12, "Add eBay category", has("category")),
    rule("price", "Price", 10, "Add price", hasPrice),
    rule("condition", "Condition", 8, "Set item condition", hasCondition),
    mainImageRule(12),
    minImagesRule(3, 10, "Add at least 3 listing images"),
    rule("item_specifics", "Item specifics", 10, "Add item specifics/attributes", has("attributes")),
    rule("logistics", "Shipping fields", 8, "Add shipping weight and origin", hasLogistics("weightG", "shipsFrom")),
  ],
  amazon: [
    rule("title", "Title", 14, "Add Amazon product title", hasTitle),
    rule("brand", "Brand", 12, "Add brand", has("brand")),
    rule("description", "Description or bullets", 12, "Add description or bullet points", hasDescriptionOrBullets),
    mainImageRule(12),
    minImagesRule(4, 10, "Add at least 4 product images"),
    rule("category", "Product type/category", 10, "Add category/product type", has("category")),
    rule("price", "Price", 8, "Add price", hasPrice),
    rule("sku", "Seller SKU", 8, "Add seller SKU", has("sku")),
    rule("attributes", "Attributes", 7, "Add product attributes", has("attributes")),
    rule(
      "logistics",
      "Package dimensions/weight",
      7,
      "Add package weight and dimensions",
      hasLogistics("weightG", "dimensions"),
    ),
  ],
  tiktok: [
    rule("title", "Product name", 15, "Add product name", hasTitle),
    rule("description", "Description", 13, "Add product description", hasDescription),
    rule("category", "Category", 12, "Add category", has("category")),
    mainImageRule(12),
    minImagesRule(3, 12, "Add at least 3 images"),
    rule("price", "Price", 10, "Add price", hasPrice),
    rule("currency", "Currency", 6, "Set currency", has("currency")),
    rule("logistics", "Shipping weight/origin", 12, "Add weight and ships-from", hasLogistics("weightG", "shipsFrom")),
    rule("sku", "Seller SKU", 8, "Add seller SKU", has("sku"), "warning"),
  ],
  shopee: [
    rule("title", "Product name", 15, "Add product name", hasTitle),
    rule("description", "Description", 13, "Add description", hasDescription),
    rule("category", "Category", 12, "Add category", has("category")),
    mainImageRule(12),
    minImagesRule(3, 12, "Add at least 3 images"),
    rule("price", "Price", 10, "Add price", hasPrice),
    rule("stock", "Stock", 8, "Add stock or stock status", hasStock),
    rule("logistics", "Weight and dimensions", 12, "Add weight and dimensions", hasLogistics("weightG", "dimensions")),
    rule("sku", "SKU", 6, "Add SKU", has("sku"), "warning"),
  ],
  temu: [
    rule("title", "Product title", 14, "Add product title", hasTitle),
    rule("description", "Description", 10, "Add product description", hasDescription),
    rule("category", "Category", 12, "Add category", has("category")),
    mainImageRule(12),
    minImagesRule(5, 12, "Add at least 5 images"),
    rule("price", "Price", 10, "Add price", hasPrice),
    rule("sku", "SKU", 8, "Add SKU", has("sku")),
    rule("attributes", "Attributes", 10, "Add product attributes", has("attributes")),
    rule(
      "logistics",
      "Package weight/dimensions",
      12,
      "Add weight and package dimensions",
      hasLogistics("weightG", "dimensions"),
    ),
  ],
};

/**
 * A rule is required unless the last argument says otherwise, so leaving it out makes a failure
 * block the channel. The weight is set against the sum for the channel: Shopify's come to 94, so a
 * missing description of 16 leaves 78 / 94, or 83.
 */
function rule(
  field: string,
  label: string,
  weight: number,
  message: string,
  test: Test,
  severity: ReadinessSeverity = "required",
): ReadinessRule {
  return { field, label, weight, message, test, severity };
}

/**
 * One picture with this role is enough, wherever it stands among the others. A product without
 * pictures fails both this rule and the one for their number.
 */
function mainImageRule(weight: number): ReadinessRule {
  return rule("main_image", "Main image", weight, "Mark one image as the main image", (_, roles) =>
    roles.includes("main_image"),
  );
}

/**
 * Every picture counts, whatever its role, so a main image and two size charts meet a minimum of
 * 3. The minimum is also written into the label, but the message is passed in and has to be kept
 * in step with it by hand.
 */
function minImagesRule(minimum: number, weight: number, message: string): ReadinessRule {
  return rule("image_count", `At least ${minimum} images`, weight, message, (_, roles) => roles.length >= minimum);
}

/** A product without a title bears one of these. */
const PLACEHOLDER_TITLES = ["untitled product package", "未命名商品包"];

/**
 * The title must be a string here. Case is ignored, but the whole title has to match: "Untitled
 * Product Package" counts as missing, "Untitled product package 2" as a title.
 */
function hasTitle({ title }: ProductPackRecord): boolean {
  return !PLACEHOLDER_TITLES.includes(title.toLowerCase());
}

/**
 * Only undefined counts as missing. The product therefore has to be normalized first, so that a
 * description that isn't there arrives as undefined.
 */
function hasDescription({ description }: ProductPackRecord): boolean {
  return description !== undefined;
}

/**
 * Either one will do. A product with a list of bullets and no description passes for Amazon, yet
 * fails the description rule of the other channels in the table.
 */
function hasDescriptionOrBullets(product: ProductPackRecord): boolean {
  return hasDescription(product) || Array.isArray(product.bullets);
}

/** A price of 0 is one. */
function hasPrice({ price }: ProductPackRecord): boolean {
  // Compares with undefined because a test for truth, as in `has`, would take a price of 0 for a
  // missing one.
  return price !== undefined;
}

/**
 * A stock of 0 is an answer, and so is a status without a number. Just the lack of both fails.
 */
function hasStock({ stock, stockStatus }: ProductPackRecord): boolean {
  return stock !== undefined || stockStatus !== undefined;
}

/**
 * One variant with a SKU is enough, even when the product has none and other variants lack theirs.
 * Those are looked at one by one in the variant checks.
 */
function hasAnySku({ sku, variants = [] }: ProductPackRecord): boolean {
  return sku !== undefined || variants.some((variant) => variant.sku !== undefined);
}

/**
 * The condition may stand on the product or among its attributes. The empty array fills the place
 * of the picture roles, which neither of the two tests reads.
 */
function hasCondition(product: ProductPackRecord): boolean {
  return has("condition")(product, []) || hasAttribute("condition")(product, []);
}

/**
 * No tags are the same as an empty list. The minimum itself passes: "a,b,c" gives three tags,
 * which is enough for Etsy's 3.
 */
function hasTags(minimum: number): Test {
  return ({ tags = [] }) => tags.length >= minimum;
}

/**
 * One filled field of those named is enough, so Shopify's vendor may come from `brand`, `vendor`
 * or `shopName`. Truth decides: an empty string or 0 counts as missing, which makes this unfit for
 * prices, stocks and weights, while an object or array counts by being there.
 */
function has(...fields: string[]): Test {
  return (product) => fields.some((field) => Boolean(product[field]));
}

/**
 * One of the names is enough, and it has to match exactly, case included. A product without
 * attributes is read as having an empty record, so the lookup doesn't throw.
 */
function hasAttribute(...names: string[]): Test {
  return ({ attributes }) => names.some((name) => textOf(recordOrEmpty(attributes)[name]) !== "");
}

/** A weight of 0 is one, too. */
function hasLogistics(...fields: ("weightG" | "dimensions" | "shipsFrom")[]): Test {
  // Here every named field is needed, unlike in `has`. With `{ weightG: 0 }` the general rule
  // passes, but Etsy's, which also wants `shipsFrom`, fails and loses its whole weight. Missing
  // logistics are read as an empty object.
  return ({ logistics = {} }) => fields.every((field) => logistics[field] !== undefined);
}
