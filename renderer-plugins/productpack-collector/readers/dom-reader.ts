/*
 * Reads title, description, price, table rows and pictures straight out of the markup, as text and
 * without building a document. Each field that is filled gets a source with a modest confidence,
 * higher for the title than for the rest. Pictures and table rows are limited in number, and
 * alternative texts in length, so that a huge page can't swell the result.
 */
import { absolutizeUrl, parseSrcset } from "../text/addresses.ts";
import { uniqueBy } from "../text/decoded-data.ts";
import { cleanText, elements, getAttrs, getMetaContent, getTagContent, openingTags } from "../text/markup.ts";
import { findPriceText, parsePrice } from "../text/price-text.ts";
import { fieldSourcesOf, isEmptyValue, type MediaItem, MOST_MEDIA, type ReaderResult } from "./reader-result.ts";

/** Reads what a page shows to people. */
export function readDom(markup: string, base = ""): ReaderResult {
  const fields = {
    title: getTagContent(markup, "h1") || getTagContent(markup, "title"),
    description: getMetaContent(markup, ["description"]) || findHintedBlock(markup),
    ...parsePrice(findPriceText(markup)),
    attributes: extractAttributes(markup),
  };
  // A price of 0 stays among the fields but gets no source, just like an empty value.
  const fieldSources = fieldSourcesOf(
    fields,
    (path) => ({ source: "dom", path, confidence: path === "title" ? 0.65 : 0.45 }),
    (value) => value !== 0 && !isEmptyValue(value),
  );
  return { source: "dom", fields, media: extractImages(markup, base), fieldSources, warnings: [] };
}

/** A picture's text is repeated for each copy of it. */
const LONGEST_ALT = 1000;
/**
 * Besides src, these are names under which pages keep a picture that is loaded later or shown
 * larger.
 */
const IMAGE_ADDRESSES = ["src", "data-src", "data-original", "data-zoom-image", "data-large_image"];

function extractImages(markup: string, base = ""): MediaItem[] {
  const images: MediaItem[] = [];
  for (const tag of openingTags(markup, "img")) {
    const attributes = getAttrs(tag);
    // One tag can give several addresses: src a.jpg with srcset "a.jpg 1x, b.jpg 2x" gives a, a,
    // b, and the removal of duplicates at the end leaves a and b.
    const addresses = [
      ...IMAGE_ADDRESSES.map((name) => absolutizeUrl(attributes[name], base)),
      ...parseSrcset(attributes.srcset ?? "", base),
      ...parseSrcset(attributes["data-srcset"] ?? "", base),
    ].filter((address) => address !== "");
    const alt = cleanText(attributes.alt || attributes.title).slice(0, LONGEST_ALT);
    for (const url of addresses) images.push({ url, alt, source: "dom" });
    // Checked between tags, so the addresses of the last tag are all kept.
    if (images.length >= MOST_MEDIA) break;
  }
  return uniqueBy(images, (image) => image.url);
}

/** The first longer text in a block that is named like a description. */
function findHintedBlock(markup: string): string {
  for (const block of elements(markup, ["div", "section", "article", "p"], { longestContent: 3000 })) {
    // Searches the element's text as well as its tag, so a paragraph that merely mentions a detail
    // also counts.
    if (!/desc|detail/i.test(markup.slice(block.start, block.end))) continue;
    const text = cleanText(block.content);
    if (text.length > 20) return text.slice(0, 2000);
  }
  return "";
}

const MOST_ROWS = 80;

/** What the rows of the page's tables say, by their first cells. */
function extractAttributes(markup: string): Record<string, string> {
  // A repeated label keeps its first place but takes the last value. The map also lets a label
  // such as __proto__ become an ordinary member, where a plain assignment would not.
  const attributes = new Map<string, string>();
  let rows = 0;
  for (const row of elements(markup, ["tr"])) {
    // Further cells are ignored: Size, L, XL gives L.
    const [first, second] = elements(row.content, ["td", "th"]);
    const label = cleanText(first?.content);
    const value = cleanText(second?.content);
    if (label && value && label.length < 80 && value.length < 240) attributes.set(label, value);
    // Rows that were not kept count too, which bounds the work and not just the result.
    rows += 1;
    if (rows === MOST_ROWS) break;
  }
  return Object.fromEntries(attributes);
}
