/*
 * Finds an item's price and currency in a page's markup. What the first marked element with text
 * shows is read first; meta tags and itemprop attributes then fill in what is lacking, price and
 * currency apart from each other. For the currency the page's address is the last resort.
 */
import { cleanText, getMetaContent } from "../../text/markup.ts";
import { numberFromPrice } from "../../text/price.ts";
import { currencyByUrl } from "./item-address.ts";
import { contentByAttr, firstMarkedText, type Mark } from "./marked-texts.ts";

interface Price {
  price?: number;
  currency?: string;
}

const PRICE_MARKS: readonly Mark[] = [
  ["data-testid", "x-price-primary"],
  ["class", "x-price-primary"],
  ["data-testid", "ux-price-section"],
  ["id", "prcIsum"],
  ["id", "mm-saleDscPrc"],
  ["id", "prcIsum_bidPrice"],
  ["itemprop", "price"],
];

export function getPriceInfo(markup: string, pageAddress: string): Price {
  const shown = parseEbayPrice(firstMarkedText(markup, PRICE_MARKS));
  const declared = metaPriceInfo(markup);
  // A shown price of 0 counts as found, because ?? passes over nothing but null and undefined.
  return {
    price: shown.price ?? declared.price,
    currency: shown.currency ?? declared.currency ?? currencyByUrl(pageAddress),
  };
}

/**
 * The sources are joined with ||, so an empty text from the meta tag leads on to the itemprop
 * attribute.
 */
function metaPriceInfo(markup: string): Price {
  const declared = (name: string, property: string) =>
    getMetaContent(markup, [name]) || contentByAttr(markup, "itemprop", property);
  return {
    price: numberFromPrice(declared("product:price:amount", "price")),
    currency: normalizeCurrency(declared("product:price:currency", "priceCurrency")),
  };
}

const OTHER_AMOUNTS = /coupon|voucher|shipping|delivery|saving|tax|was|original/i;

/** Of a range, the lower price. An amount that isn't the item's price gives nothing. */
export function parseEbayPrice(text: string): Price {
  // Of "US $12.99 to US $15.00" this leaves "US $12.99", so a word such as "shipping" behind the
  // range can't rule the price out.
  const [first = ""] = cleanText(text).split(/ - | to |[–—]/i, 1);
  if (!first || OTHER_AMOUNTS.test(first)) return {};
  // Case counts: "EUR 5" gives "EUR", while "US $5" has no word of three capitals and goes on to
  // the symbols.
  const code = first.match(/\b[A-Z]{3}\b/)?.[0];
  return { price: numberFromPrice(first), currency: code ?? currencyFromSymbol(first) };
}

export function normalizeCurrency(value: unknown): string | undefined {
  // "usd" becomes "USD". A symbol or an empty text gives undefined, which lets callers fall back
  // with ??.
  const code = cleanText(value).toUpperCase();
  return /^[A-Z]{3}$/.test(code) ? code : undefined;
}

/** The first row that fits decides, so the dollar alone comes behind those with letters. */
const CURRENCY_SYMBOLS: readonly (readonly [RegExp, string])[] = [
  [/US\s*\$/i, "USD"],
  [/AU\s*\$/i, "AUD"],
  [/C\s*\$/i, "CAD"],
  [/HK\s*\$/i, "HKD"],
  [/S\s*\$/i, "SGD"],
  [/RM/i, "MYR"],
  [/Rs/i, "INR"],
  [/\$/, "USD"],
  [/£/, "GBP"],
  [/€/, "EUR"],
];

function currencyFromSymbol(text: string): string | undefined {
  // "US $5" also fits the row of "S $", so the row for USD has to stay before it.
  return CURRENCY_SYMBOLS.find(([symbol]) => symbol.test(text))?.[1];
}
