/*
 * Builds the result for an eBay item from the snapshot of its page. The item's number is settled
 * first and a page shown in the item's place is sorted out next, with a short result that rests on
 * that number. For a real page, specialised readers each search the same markup, and their
 * findings are joined into one set of fields, pictures and warnings. Specifics and variants are
 * read early because several later values draw on them.
 */
import { isPlainRecord } from "../../../../common/exact-record.ts";
import { compact } from "../../../../common/product/loose-values.ts";
import type { PageSnapshot } from "../../page-snapshot.ts";
import { fieldSourcesOf, type ReaderResult } from "../../readers/reader-result.ts";
import { firstSet, uniqueBy } from "../../text/decoded-data.ts";
import { cleanText, getTagContent, textOf } from "../../text/markup.ts";
import { buildEbayDescriptionUrl, getEbayItemId } from "./item-address.ts";
import { readDescription } from "./item-description.ts";
import { getPreviewImages } from "./item-pictures.ts";
import { getPriceInfo } from "./item-price.ts";
import { getCategoryInfo, getCondition, getItemSpecifics } from "./item-specifics.ts";
import { getQuantity, getStockStatus } from "./item-stock.ts";
import { getVariants } from "./item-variants.ts";
import { firstMarkedText, type Mark } from "./marked-texts.ts";

const BLOCKED =
  "eBay page appears to be a challenge or error page; open the listing in the browser and retry after it loads";

/** Reads an item's page on eBay, with the seller's description when that was fetched. */
export function readEbayPage(snapshot: PageSnapshot): ReaderResult {
  const { url = "", html = "" } = snapshot;
  // The address has priority because a number in the markup may belong to another item that the
  // page links to.
  const itemId = getEbayItemId(url) || findItemId(html);
  // Has to come before the readers: the title falls back to any h1, so "Pardon Our Interruption"
  // would become the item's name.
  if (isEbayBlockedSnapshot(snapshot)) return blockedResult(itemId, url);

  const descriptionPage = descriptionPageOf(snapshot);
  const { price, currency } = getPriceInfo(html, url);
  const specifics = getItemSpecifics(html);
  const category = getCategoryInfo(html);
  const variants = getVariants(html, url);
  // Variants without pictures add nothing. These join the item's own pictures in the media below.
  const variantPictures = variants.flatMap(({ media = [] }) => media);
  // The specifics are spread first, so a label on the page that happens to be "condition" or
  // "ebayItemId" can't replace the derived value.
  const fields = compact({
    title: getProductName(html) || withoutEbayWords(snapshot.title),
    description: readDescription(descriptionPage, html),
    sku: itemId,
    price,
    currency,
    stock: getQuantity(html, variants),
    stockStatus: getStockStatus(html),
    brand: specifics.Brand || specifics.brand,
    category: category.name,
    attributes: {
      ...specifics,
      ebayItemId: itemId,
      ebayCategoryId: category.id,
      condition: getCondition(html, specifics),
    },
    variants,
    sourceUrl: url,
    sourcePlatform: "ebay",
    platform: "ebay",
  });
  // The description is missed only when the address itself shows an item, as its page's address
  // can't be built otherwise; a number found in the markup doesn't count. Empty markup gives no
  // warning about title or price.
  const warnings: [isDue: boolean, text: string][] = [
    [!descriptionPage && buildEbayDescriptionUrl(url) !== "", "eBay description iframe was not captured"],
    [html !== "" && !fields.title, "eBay title was not found"],
    [html !== "" && !price, "eBay primary price was not found"],
  ];
  // The item's own pictures precede those of the variants, which keeps the main picture at the
  // head of the list.
  return {
    source: "adapter",
    fields,
    media: uniqueBy([...getPreviewImages(html, url), ...variantPictures], (picture) => picture.url),
    fieldSources: fieldSourcesOf(fields, (name) => ({
      source: "adapter",
      path: `ebay.${name}`,
      confidence: name === "variants" ? 0.82 : 0.92,
    })),
    warnings: warnings.filter(([isDue]) => isDue).map(([, text]) => text),
  };
}

/** The seller's page stands in the snapshot as it is, or in a record of its fetching. */
function descriptionPageOf({ platformPayloads }: PageSnapshot): string {
  const payload: unknown = platformPayloads?.ebayDescriptionHtml;
  // A fetch record may hold the page under either name; anything else is taken as the page's text
  // itself.
  return textOf(isPlainRecord(payload) ? firstSet(payload.html, payload.data) : payload);
}

/**
 * Bounds the search on long pages. It holds for both sets of signs, so a product sign further down
 * doesn't count either.
 */
const CHALLENGE_HEAD_LENGTH = 120_000;
/**
 * One match is enough to clear a page, so a listing whose own words include "captcha" is still
 * read as an item.
 */
const PRODUCT_SIGNS =
  /x-item-title__mainTitle|data-testid=["']x-price-primary|id=["']itemTitle|itmVarModel|VariationViewModel|ux-labels-values/i;
const CHALLENGE_SIGNS =
  /Discover error|Error Page|splashui\/challenge|Pardon Our Interruption|Access Denied|captcha|robot check|verify you are a human|Security Measure/i;

/** Whether the site has shown something else in place of the item, such as a test for robots. */
export function isEbayBlockedSnapshot({ title = "", html = "" }: PageSnapshot): boolean {
  // The line break keeps the end of the title and the start of the markup from forming a sign
  // together.
  const head = `${title}\n${html.slice(0, CHALLENGE_HEAD_LENGTH)}`;
  return !PRODUCT_SIGNS.test(head) && CHALLENGE_SIGNS.test(head);
}

function blockedResult(itemId: string, url: string): ReaderResult {
  // Only the number and the address are known here. Without a number the title is empty as well,
  // instead of being "eBay listing" with nothing behind it.
  const fields = compact({
    title: itemId && `eBay listing ${itemId}`,
    sku: itemId,
    attributes: { ebayItemId: itemId },
    sourceUrl: url,
    sourcePlatform: "ebay",
    platform: "ebay",
  });
  return {
    source: "adapter",
    fields,
    media: [],
    fieldSources: fieldSourcesOf(fields, (name) => ({
      source: "adapter",
      path: `ebay.blocked.${name}`,
      confidence: 0.9,
    })),
    warnings: [BLOCKED],
  };
}

function findItemId(markup: string): string {
  // Six digits are the minimum, so a short value such as "itemId":"12345" is skipped, while
  // "listingId" : 123456 gives 123456.
  const named = markup.match(/(?:itemId|item_id|listingId)["']?\s*[:=]\s*["']?(\d{6,})/i);
  // The number may follow directly or behind one title segment, as in "/itm/lamp/654321". The
  // limit of 200 characters keeps the search short at each link when no number comes.
  return (named ?? markup.match(/\/itm\/(?:[^/\s"'<>]{1,200}\/)??(\d{6,})/i))?.[1] ?? "";
}

const TITLE_MARKS: readonly Mark[] = [
  ["id", "itemTitle"],
  ["data-testid", "x-item-title"],
  ["class", "x-item-title__mainTitle"],
];

function getProductName(markup: string): string {
  // Marked title elements win over the first-level heading, and that over the document's title,
  // which tends to carry the site's name.
  return withoutEbayWords(
    firstMarkedText(markup, TITLE_MARKS) || getTagContent(markup, "h1") || getTagContent(markup, "title"),
  );
}

/**
 * The name is cut only at the very end, so "Vase | eBay" becomes "Vase" while "eBay" inside a
 * title stays.
 */
function withoutEbayWords(title: unknown): string {
  return cleanText(title)
    .replace(/^Details about\s*/i, "")
    .replace(/ ?\| ?eBay$/i, "")
    .trim();
}
