/*
 * Condenses a product into four blocks: media, product data, sales and fulfillment. The
 * completeness check runs once, and its missing items are handed to the last three blocks by their
 * action, while the media block works out its own from picture counts. The blocks hold finished,
 * translated texts and no elements, so whoever draws them needs no knowledge of the record.
 */
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { checkCompleteness, type MissingItem, WANTED_PICTURES } from "../completeness.ts";
import { countPictures, countRole, type Product } from "../product.ts";
import { firstVariants, productMaterial, variantCount } from "./record-texts.ts";

/** One side of a product at a glance. */
export interface OverviewBlock {
  title: string;
  pills: Pill[];
  rows: [label: string, value: string][];
  /**
   * The order matters: the overview's fix button acts on the first item, and its hint names the
   * first three.
   */
  missing: MissingItem[];
}

interface Pill {
  text: string;
  /** Something is missing here. */
  isShort: boolean;
}

export function overviewBlocks(product: Product): OverviewBlock[] {
  const missing = checkCompleteness(product).missing;
  // Keeps the order in which the completeness check reports, whatever the order of the actions
  // passed. An action that is named in none of the calls below reaches no block this way.
  const missingFor = (...actions: string[]) => missing.filter(({ action }) => actions.includes(action));
  return [
    mediaBlock(product),
    productBlock(product, missingFor("title", "sku", "brand", "category")),
    salesBlock(product, missingFor("price", "currency", "stock")),
    fulfillmentBlock(product, missingFor("logistics")),
  ];
}

function mediaBlock(product: Product): OverviewBlock {
  const pictures = countPictures(product);
  const details = countRole(product, "detail_image");
  const models = product.files.filter(({ kind }) => kind === "3d_model").length;
  // Gives a list of one item or none, so that spreading it adds nothing for what is there. With a
  // main image and enough pictures, but neither a detail nor a packaging image, the block lacks
  // two things, both with the action "image_count".
  const lacks = (isMissing: boolean, label: TextKey, action: string) =>
    isMissing ? [{ label: translateKey(label), action }] : [];
  return {
    title: translate("productPreview.oneLook.media"),
    pills: [
      pill(translate("productPreview.mediaImages", pictures), pictures < WANTED_PICTURES),
      pill(translate("productPreview.mediaVideos", countRole(product, "video"))),
      pill(translate("productPreview.mediaDocs", countRole(product, "document"))),
      pill(translate("productPreview.oneLook.models", models)),
      pill(`${translate("productPreview.role.detailImage")} ${details}`, details === 0),
    ],
    rows: [],
    missing: [
      ...lacks(countRole(product, "main_image") === 0, "productPreview.role.mainImage", "main_image"),
      ...lacks(pictures < WANTED_PICTURES, "productPreview.oneLook.imageCount", "image_count"),
      ...lacks(details === 0, "productPreview.role.detailImage", "image_count"),
      ...missingPackaging(product),
    ],
  };
}

function productBlock({ record }: Product, missing: MissingItem[]): OverviewBlock {
  const { title, sku, brand, category } = record;
  // Tells only whether the field is there, with "OK" in place of its value; title, brand and
  // category are spelled out in the rows below.
  const state = (label: string, value: unknown) => {
    const text = value === undefined ? translate("productPreview.oneLook.missingValue") : "OK";
    return pill(translate("productPreview.oneLook.fieldState", label, text), value === undefined);
  };
  return {
    title: translate("productPreview.oneLook.product"),
    pills: [
      state(translate("productPreview.edit.field.title"), title),
      state("SKU", sku),
      state(translate("productPreview.edit.field.brand"), brand),
      state(translate("productPreview.edit.field.category"), category),
    ],
    rows: [
      row("productPreview.kv.title", title),
      row("productPreview.oneLook.brandCategory", [brand, category].filter(Boolean).join(" / ")),
    ],
    missing,
  };
}

function salesBlock(product: Product, missing: MissingItem[]): OverviewBlock {
  const { price, currency, stock } = product.record;
  // Variants that are only described in words count as one, so the pill is marked short only when
  // the record says nothing about variants at all.
  const count = variantCount(product.record);
  // With a price of 19.9 and the currency EUR the first pill reads "19.9 EUR", without a label;
  // with no currency it reads "19.9". A missing price goes through valuePill instead, which adds
  // the label and the mark for something missing.
  return {
    title: translate("productPreview.oneLook.sales"),
    pills: [
      price === undefined
        ? valuePill("productPreview.edit.field.price", price)
        : pill([price, currency].filter(isSaid).join(" ")),
      valuePill("productPreview.edit.field.currency", currency),
      valuePill("productPreview.edit.field.stock", stock),
      pill(translate("productPreview.oneLook.variants", count), count === 0),
    ],
    rows: [
      row("productPreview.kv.variant", firstVariants(product.record)),
      row("productPreview.role.variantImage", countRole(product, "variant_image")),
    ],
    missing,
  };
}

function fulfillmentBlock(product: Product, missing: MissingItem[]): OverviewBlock {
  // The empty object lets a product without logistics through: all three values are then undefined
  // and their pills are marked short.
  const { weightG, dimensions, shipsFrom } = product.record.logistics ?? {};
  // Either an instruction image or a document is enough. Without both, the row gets undefined and
  // so shows the text for a missing value.
  const hasManual = countRole(product, "instruction_image") + countRole(product, "document") > 0;
  return {
    title: translate("productPreview.oneLook.fulfillment"),
    pills: [
      valuePill("productPreview.edit.field.weight", weightG),
      valuePill("productPreview.edit.field.dimensions", dimensions),
      valuePill("productPreview.edit.field.shipsFrom", shipsFrom),
    ],
    rows: [
      row("productPreview.role.packagingImage", countRole(product, "packaging_image")),
      row("productPreview.oneLook.afterSales", hasManual ? "OK" : undefined),
      row("productPreview.oneLook.compliance", productMaterial(product.record)),
    ],
    missing: [...missing, ...missingPackaging(product)],
  };
}

/**
 * Used by the media and the fulfillment block alike, so a missing packaging image is listed in
 * both. Its action is "image_count", which leads the card to the pictures and not to a field.
 */
function missingPackaging(product: Product): MissingItem[] {
  if (countRole(product, "packaging_image") > 0) return [];
  return [{ label: translate("productPreview.role.packagingImage"), action: "image_count" }];
}

function pill(text: string, isShort = false): Pill {
  return { text, isShort };
}

/**
 * Builds on row, so a pill and a row word a missing value in the same way.
 */
function valuePill(label: TextKey, value: unknown): Pill {
  return pill(row(label, value).join(" "), !isSaid(value));
}

function row(label: TextKey, value: unknown): [string, string] {
  return [translateKey(label), isSaid(value) ? String(value) : translate("productPreview.oneLook.missingValue")];
}

/**
 * Compares with undefined and the empty text instead of testing for truth, because 0 is a real
 * value: a stock of 0 is shown as "0" and not marked as missing.
 */
function isSaid(value: unknown): boolean {
  return value !== undefined && value !== "";
}
