import { cleanText, elements, textOf } from "./markup.ts";
import { AMOUNT, numberFromPrice } from "./price.ts";

/** The first price in a text, with the currency that its mark names: empty without a mark, or with one behind it. */
export function parsePrice(value: unknown): { price?: number; currency?: string } {
  const [, mark = "", amount] = textOf(value).match(PRICE) ?? [];
  const price = numberFromPrice(amount);
  return price === undefined ? {} : { price, currency: CURRENCY_OF_MARK[mark] ?? mark };
}

const PRICE = new RegExp(String.raw`(?:([A-Z]{3}|[$€£¥￥])\s*)?(${AMOUNT})`);
const PRICE_WITH_MARK = new RegExp(String.raw`(?:USD|EUR|GBP|CNY|JPY|[$€£¥￥])\s*${AMOUNT}`, "i");

const CURRENCY_OF_MARK: Record<string, string> = { $: "USD", "€": "EUR", "£": "GBP", "¥": "JPY", "￥": "CNY" };

/** What a page seems to ask for its product: what an element says that is named like a price, else the first price. */
export function findPriceText(markup: string): string {
  const named = elements(markup, [], { longestContent: 180, accepts: (openingTag) => HAS_CLASS.test(openingTag) });
  for (const element of named) {
    if (!PRICE_WORDS.test(markup.slice(element.start, element.end))) continue;
    const text = cleanText(element.content);
    if (/\d/.test(text)) return text;
  }
  return cleanText(markup).match(PRICE_WITH_MARK)?.[0] ?? "";
}

const HAS_CLASS = /\sclass\s*=\s*(?:"[^"]|'[^'])/i;
const PRICE_WORDS = /price|amount|sale|current|final|offer|notranslate/i;
