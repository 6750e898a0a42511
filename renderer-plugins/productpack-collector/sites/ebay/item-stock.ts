/*
 * Works out how many of an item there are and whether it can be had. The count goes from the
 * variants' stocks to the limit of the quantity input and then to the availability text, stopping
 * at the first that gives a number. The status is judged apart from the count, by words anywhere
 * in the page's text.
 */
import { cleanText, getAttrs, openingTags } from "../../text/markup.ts";
import type { EbayVariant } from "./item-variants.ts";
import { firstMarkedText, type Mark } from "./marked-texts.ts";

const AVAILABILITY_MARKS: readonly Mark[] = [
  ["id", "qtyAvailability"],
  ["data-testid", "x-quantity-availability"],
];

/** How many there are: of all variants, else as many as can be ordered, else what the page says. */
export function getQuantity(markup: string, variants: readonly EbayVariant[]): number | undefined {
  const stocks = variants.map(({ stock }) => stock).filter((stock) => stock !== undefined);
  // A sum of 0 is an answer as well: when the known stocks are all 0, the page isn't asked.
  if (stocks.length > 0) return stocks.reduce((sum, stock) => sum + stock, 0);
  return getQuantityInputMax(markup) ?? quantityIn(firstMarkedText(markup, AVAILABILITY_MARKS));
}

function getQuantityInputMax(markup: string): number | undefined {
  for (const tag of openingTags(markup, "input")) {
    if (!/qty|quantity/i.test(tag)) continue;
    const input = getAttrs(tag);
    // An empty attribute is passed over by ||, but the text "0" is not, so a limit of 0 counts.
    const most = input.max || input["data-max"] || input["aria-valuemax"] || input["data-max-quantity"];
    const quantity = wholeNumber(most);
    if (quantity !== undefined) return quantity;
  }
  return undefined;
}

/** Where there are many, the page only says "more than 10". */
function quantityIn(text: string): number | undefined {
  if (/more than 10|10 ?\+|\+ ?10/i.test(text)) return 10;
  return wholeNumber(text.match(/\d[\d.,]*/)?.[0]);
}

function wholeNumber(text = ""): number | undefined {
  // Separators are dropped, so "1,250" gives 1250. Without the check for digits, an empty text
  // would become 0.
  const digits = text.replace(/\D/g, "");
  return digits ? Number(digits) : undefined;
}

export function getStockStatus(markup: string): "out_of_stock" | "in_stock" | undefined {
  const text = cleanText(markup);
  // This test has to come first, because "unavailable" contains "available" and would otherwise
  // pass for in stock.
  if (/out of stock|sold out|unavailable/i.test(text)) return "out_of_stock";
  return /available|in stock|quantity/i.test(text) ? "in_stock" : undefined;
}
