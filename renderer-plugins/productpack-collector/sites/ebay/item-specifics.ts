/*
 * Reads an item's labelled pairs, its condition and its category from the page's markup. Pairs
 * come from marked elements first and from table rows second, and both go through addSpecific,
 * which decides what is kept. getCondition needs the finished pairs, as it searches the markup
 * itself just when none of them names a condition.
 */
import { cleanText, elements, getAttrs } from "../../text/markup.ts";
import { firstMarkedText, type Mark, markedTexts } from "./marked-texts.ts";

const MOST_ROWS = 120;

/** What the page says of the item in pairs, such as "Brand" and its name. The first value of a label stays. */
export function getItemSpecifics(markup: string): Record<string, string> {
  const specifics = new Map<string, string>();
  const values = filled(markedTexts(markup, ["class", "ux-labels-values__values"]));
  // Labels and values stand in separate elements and are paired by position. A label beyond the
  // last value gets an empty one, which addSpecific drops.
  for (const [index, label] of filled(markedTexts(markup, ["class", "ux-labels-values__labels"])).entries()) {
    addSpecific(specifics, label, values[index] ?? "");
  }
  let rows = 0;
  for (const row of elements(markup, ["tr"])) {
    // Cells after the second are ignored. A row with a single cell has no value and adds nothing.
    const [label = "", value = ""] = Array.from(elements(row.content, ["td", "th"]), (cell) => cleanText(cell.content));
    addSpecific(specifics, label, value);
    rows += 1;
    // Rows that added nothing count too, so the limit bounds the work and not the number of pairs.
    if (rows === MOST_ROWS) break;
  }
  return Object.fromEntries(specifics);
}

/** What the same lists and tables say about buying. */
const NOT_OF_THE_ITEM = new Set([
  "buy it now",
  "shipping",
  "returns",
  "delivery",
  "payments",
  "item price",
  "total",
  "coupon",
  "seller note",
  "seller notes",
  "location",
  "estimated delivery",
  "import charge",
  "import charges",
  "import fee",
  "import fees",
  "duties and taxes",
]);
const CONDITION_LABEL = /^(?:item )?condition$|^物品状况$/i;

function addSpecific(specifics: Map<string, string>, writtenLabel: string, value: string): void {
  // "Brand : " becomes "Brand". The lookbehind lets a match begin just at the start of a run of
  // spaces and colons, so a long run inside a label isn't tried again from each of its characters.
  const label = writtenLabel.replace(/(?<![\s:：])[\s:：]+$/, "");
  if (!label || !value || label.toLowerCase() === value.toLowerCase()) return;
  if (NOT_OF_THE_ITEM.has(label.toLowerCase()) || specifics.has(label)) return;
  // The condition is normalized here, which is why getCondition can return it from the pairs as it
  // stands.
  specifics.set(label, CONDITION_LABEL.test(label) ? normalizeCondition(value) : value);
}

const CONDITION_MARKS: readonly Mark[] = [
  ["data-testid", "x-item-condition-text"],
  ["class", "x-item-condition-text"],
  ["id", "vi-itm-cond"],
];

export function getCondition(markup: string, specifics: Readonly<Record<string, string>>): string {
  const label = Object.keys(specifics).find((name) => CONDITION_LABEL.test(name));
  return label ? (specifics[label] ?? "") : normalizeCondition(firstMarkedText(markup, CONDITION_MARKS));
}

const CONDITIONS = [
  "New",
  "Used",
  "Open box",
  "Certified refurbished",
  "Seller refurbished",
  "For parts or not working",
];

function normalizeCondition(text: string): string {
  // The beginning decides: "Used: a few scratches" becomes "Used". A text that begins with no
  // known condition is cut at its first colon, so "Good: few marks" becomes "Good".
  const known = CONDITIONS.find((condition) => text.toLowerCase().startsWith(condition.toLowerCase()));
  return known ?? text.split(/[:：]| Read more/i, 1)[0]?.trim() ?? "";
}

const CATEGORY_NUMBER = /-\/(\d+)(?:[/?#]|$)/;

/** The last link to a category: the page leads from the widest to the narrowest. */
export function getCategoryInfo(markup: string): { id: string; name: string } {
  let category = { id: "", name: "" };
  for (const { openingTag, content } of elements(markup, ["a"])) {
    const { href = "" } = getAttrs(openingTag);
    const number = href.match(CATEGORY_NUMBER);
    if (!number && !/\/b\//i.test(href)) continue;
    const name = cleanText(content);
    // A link without text doesn't replace the category found before. Where the address has no "-/"
    // before a number, the first path part made of digits is taken: "/b/Vases/123/x" gives "123".
    if (name) category = { id: (number ?? href.match(/\/(\d+)(?:[/?#]|$)/))?.[1] ?? "", name };
  }
  const id = category.id || markup.match(/[?&]category=(\d+)/i)?.[1] || "";
  return { ...category, id };
}

function filled(texts: Iterable<string>): string[] {
  return [...texts].filter((text) => text !== "");
}
