/*
 * Puts an item's variants together from the model that a page's script holds. Both forms of the
 * model are first turned into drafts, which compactVariants then makes into finished records. In
 * the present form the menus fill the drafts and the variations add their offers to them; in the
 * older one each variation fills its own draft. The choices are read the same way for both.
 */
import { isPlainRecord } from "../../../../common/exact-record.ts";
import { compact } from "../../../../common/product/loose-values.ts";
import type { MediaItem } from "../../readers/reader-result.ts";
import { type DataRecord, firstSet } from "../../text/decoded-data.ts";
import { cleanText, textOf } from "../../text/markup.ts";
import { numberFromPrice } from "../../text/price.ts";
import { normalizeEbayImageUrl } from "./item-pictures.ts";
import { normalizeCurrency } from "./item-price.ts";
import { readScriptRecord } from "./script-data.ts";

export interface EbayVariant {
  /**
   * The key under which the page's model lists the variation.
   */
  sku: string;
  /** What was chosen, by what could be: a colour, a size. */
  attributes: Record<string, string>;
  media?: MediaItem[];
  price?: number;
  currency?: string;
  stock?: number;
  title?: string;
}

const MOST_VARIANTS = 250;

/** Many times what an item can offer to choose. A page that names more would be read over and over. */
const MOST_MENUS = 20;
const LONGEST_TEXT = 500;

export function getVariants(markup: string, base: string): EbayVariant[] {
  const older = getLegacyVariants(markup, base);
  // The forms are never mixed: one variant from the older form is enough to leave the present one
  // unread.
  return older.length > 0 ? older : getPresentVariants(markup, base);
}

function getPresentVariants(markup: string, base: string): EbayVariant[] {
  const { variationsMap, menuItemMap, selectMenus } = readScriptRecord(markup, "MSKU");
  // readScriptRecord gives an empty record when the key is missing or its data is no record, so
  // such pages end here.
  if (!isPlainRecord(variationsMap) || !isPlainRecord(menuItemMap)) return [];
  const choices = readChoices(menuItemMap, base);
  const drafts = new Map<string, VariantDraft>();
  // Entries that aren't records are dropped before the cut, so they don't use up the 20 places.
  for (const menu of listOf(selectMenus).filter(isPlainRecord).slice(0, MOST_MENUS)) {
    const theme = shortText(firstSet(menu.displayLabel, menu.name, "Option"));
    for (const choice of choicesOf(menu, choices)) {
      // The draft is made when a choice first names the id. A variation that is missing from
      // variationsMap therefore still becomes a variant, just without price and stock.
      for (const id of choice.variationIds) choose(draftOf(drafts, id), theme, choice);
    }
  }
  for (const [id, model] of Object.entries(variationsMap)) {
    // offerOf returns nothing but price, currency and stock, so the attributes and pictures
    // gathered above stay. An id that no choice named gets a draft without attributes here, which
    // compactVariants leaves out.
    if (isPlainRecord(model)) Object.assign(draftOf(drafts, id), offerOf(model));
  }
  return compactVariants(drafts.values());
}

/** The older form says of each variant what was chosen; the present one says of each choice whose it is. */
function getLegacyVariants(markup: string, base: string): EbayVariant[] {
  const { itemVariationsMap, menuItemMap } = readScriptRecord(markup, "itmVarModel", ["'", '"']);
  if (!isPlainRecord(itemVariationsMap) || !isPlainRecord(menuItemMap)) return [];
  const choices = readChoices(menuItemMap, base);
  const drafts = Object.entries(itemVariationsMap).map(([id, variation]) => {
    const draft = newDraft(id);
    // The draft has no attributes yet, so compactVariants drops it.
    if (!isPlainRecord(variation)) return draft;
    for (const [theme, choiceId] of Object.entries(
      isPlainRecord(variation.traitValuesMap) ? variation.traitValuesMap : {},
    )) {
      // The choices are keyed by text while the page may give numbers. With { Wood: 0 }, textOf
      // makes "0", which finds the item "Oak".
      const choice = choices.get(textOf(choiceId));
      if (choice) choose(draft, shortText(theme), choice);
    }
    // Just price and stock are read in this form, so its variants carry no currency.
    draft.price = numberFromPrice(variation.price);
    draft.stock = normalizeQuantity(variation.quantityAvailable);
    return draft;
  });
  return compactVariants(drafts);
}

/**
 * A variant while it is being filled. The Map keeps the themes in the order in which they were
 * first chosen, and the title, such as "Red / S", follows that order.
 */
interface VariantDraft {
  sku: string;
  attributes: Map<string, string>;
  pictures: string[];
  price?: number;
  currency?: string;
  stock?: number;
}

/** One of the values that a menu offers. */
interface Choice {
  value: string;
  picture: string;
  /**
   * Used by the present form; the older one names its choices from the variation's side.
   */
  variationIds: string[];
}

function readChoices(menuItemMap: DataRecord, base: string): Map<string, Choice> {
  // An item that is no record is left out, so an id that leads to it finds no choice.
  const items = Object.entries(menuItemMap).filter((entry): entry is [string, DataRecord] => isPlainRecord(entry[1]));
  return new Map(items.map(([id, item]) => [id, readChoice(item, base)]));
}

function readChoice(item: DataRecord, base: string): Choice {
  const { url, URL: olderUrl } = isPlainRecord(item.thumbnail) ? item.thumbnail : {};
  return {
    value: shortText(firstSet(item.valueName, item.displayName, item.name)),
    picture: normalizeEbayImageUrl(firstSet(item.thumbnailUrl, item.thumbnailURL, url, olderUrl), base),
    variationIds: listOf(item.matchingVariationIds).map(textOf),
  };
}

function choicesOf(menu: DataRecord, choices: ReadonlyMap<string, Choice>): Choice[] {
  // The Set drops repeated ids, so [0, 0, 0, 0] leads to one pass over the item's variations
  // instead of four.
  const ids = new Set(listOf(menu.menuItemValueIds).map(textOf));
  return [...ids].map((id) => choices.get(id)).filter((choice) => choice !== undefined);
}

function choose({ attributes, pictures }: VariantDraft, theme: string, { value, picture }: Choice): void {
  // A choice without a value can still add its picture, and one without a picture its value.
  if (theme && value) attributes.set(theme, value);
  if (picture) pictures.push(picture);
}

function offerOf(model: DataRecord): Partial<VariantDraft> {
  // Without a binModel the first argument is false, which firstSet passes over in favour of the
  // model's own price.
  const price = firstSet(isPlainRecord(model.binModel) && model.binModel.price, model.price);
  const { value, convertedFromValue, displayPrice, currency, convertedFromCurrency } = isPlainRecord(price)
    ? price
    : {};
  return {
    price: numberFromPrice(value ?? convertedFromValue ?? displayPrice),
    currency: normalizeCurrency(firstSet(currency, convertedFromCurrency)),
    stock: normalizeQuantity(model.quantityAvailable ?? model.availableQuantity ?? model.stock),
  };
}

function normalizeQuantity(value: unknown): number | undefined {
  // "2 left" becomes "2", and "1,250" becomes "1250". A range such as "1-2" is no number and ends
  // as undefined.
  const digits = textOf(value).replace(/[^\d.-]/g, "");
  // Number("") is 0, so without the check for a digit an unknown quantity would look like sold
  // out.
  const quantity = /\d/.test(digits) ? Number(digits) : Number.NaN;
  return Number.isFinite(quantity) ? quantity : undefined;
}

/** Only what differs from others by a choice is a variant. */
function compactVariants(drafts: Iterable<VariantDraft>): EbayVariant[] {
  // Drafts without a choice go before the cut, so they don't take up any of the 250 places.
  // Pictures are freed of repeats and cut to 20 for each variant.
  return [...drafts]
    .filter(({ attributes }) => attributes.size > 0)
    .slice(0, MOST_VARIANTS)
    .map(({ attributes, pictures, ...offer }) =>
      compact({
        ...offer,
        attributes: Object.fromEntries(attributes),
        media: [...new Set(pictures)].slice(0, MOST_MENUS).map(variantPicture),
        title: [...attributes.values()].join(" / "),
      }),
    );
}

function variantPicture(url: string): MediaItem {
  return { url, source: "adapter", role: "variant_image", kind: "image" };
}

function shortText(value: unknown): string {
  return cleanText(value).slice(0, LONGEST_TEXT);
}

function newDraft(sku: string): VariantDraft {
  return { sku, attributes: new Map(), pictures: [] };
}

function draftOf(drafts: Map<string, VariantDraft>, id: string): VariantDraft {
  // Several menus name the same variation, and all of them must fill one draft: "Red" from the
  // first and "S" from the second.
  const draft = drafts.get(id) ?? newDraft(id);
  drafts.set(id, draft);
  return draft;
}

function listOf(value: unknown): unknown[] {
  // Missing data and data of another kind become an empty list, so callers can loop without
  // checks.
  return Array.isArray(value) ? value : [];
}
