/*
 * Pins how an eBay item page is read, from the number in its address to prices, specifics,
 * categories, stock, pictures and description. Small pieces of markup mostly go through a helper
 * that makes them count as an item's page; tests of blocked pages and of descriptions build their
 * snapshots themselves. One test runs the whole adapter to cover pictures that belong to the page
 * and not to the item. The last one feeds very long, broken markup to keep the scans from slowing
 * down.
 */
import { expect, test } from "vitest";
import { collectEbay } from "./adapter.ts";
import { getEbayItemId } from "./item-address.ts";
import { isEbayBlockedSnapshot, readEbayPage } from "./item-page.ts";
import { parseEbayPrice } from "./item-price.ts";

const URL = "https://www.ebay.com/itm/1234567";

/**
 * The leading element carries a sign of a real item page, so words in a test's markup can't get it
 * classed as a challenge page, for which hardly any field would be read.
 */
function readItem(html: string, url = URL) {
  return readEbayPage({ url, html: `<i class="ux-labels-values"></i>${html}` });
}

// The digits have to fill a whole segment of the path; otherwise "3d-vase" would give the item 3.
test.each([
  ["https://www.ebay.com/itm/vintage-lamp/1234567?hash=x", "1234567"],
  ["https://www.ebay.com/itm/3d-vase/1234567", "1234567"],
  ["https://www.ebay.com/itm/123#a", "123"],
  ["https://www.ebay.com/p/77/", "77"],
  ["https://www.ebay.com/sch/lamps", ""],
])("%s shows the item %j", (address, id) => {
  expect(getEbayItemId(address)).toBe(id);
});

// Numbers found in markup need at least six digits, so "12345" is passed over and the sku is left
// out.
test.each([
  [`{"itemId":"12345"}`, undefined],
  [`{"listingId" : 123456}`, "123456"],
  [`<a href="/itm/lamp/654321">`, "654321"],
])("a page whose address has no item, with %s, shows %s", (html, id) => {
  expect(readItem(html, "https://www.ebay.com/").fields.sku).toBe(id);
});

test("a page that is shown in place of the item gives its number alone", () => {
  // The picture's class would qualify it as an item picture, so the empty media below shows that a
  // blocked page isn't searched for any.
  const blocked = { url: URL, html: "<h1>Pardon Our Interruption</h1><img class=ux src=/a.png>" };
  const { fields, media, fieldSources, warnings } = readEbayPage(blocked);
  expect(fields).toMatchObject({
    title: "eBay listing 1234567",
    sku: "1234567",
    attributes: { ebayItemId: "1234567" },
  });
  expect(media).toEqual([]);
  expect(fieldSources.title).toEqual({ source: "adapter", path: "ebay.blocked.title", confidence: 0.9 });
  expect(warnings).toEqual([expect.stringContaining("challenge or error page")]);

  // One sign of a product outweighs the challenge words.
  expect(isEbayBlockedSnapshot({ html: `${blocked.html}<i class="ux-labels-values">` })).toBe(false);
  // The padding pushes the heading past the 120,000 characters that are examined.
  expect(isEbayBlockedSnapshot({ html: " ".repeat(120_000) + blocked.html })).toBe(false);
});

// A range gives its first amount, and a former price ("Was") gives neither amount nor currency. In
// "1.299,50" the point groups thousands and the comma marks the fraction.
test.each([
  ["US $12.99", 12.99, "USD"],
  ["C $15.00", 15, "CAD"],
  ["AU $20.00", 20, "AUD"],
  ["£9.99", 9.99, "GBP"],
  ["EUR 1.299,50", 1299.5, "EUR"],
  ["US $10.00 to US $20.00", 10, "USD"],
  ["Was US $20.00", undefined, undefined],
  ["12.50", 12.5, undefined],
])("the price text %j is %d %s", (text, price, currency) => {
  expect(parseEbayPrice(text)).toEqual({ price, currency });
});

// A price text without a currency takes that of the site, and "0,00" is a price of 0, not an
// absent one. On ebay.com the declared 15,50 GBP loses to a readable shown price and is used only
// when the text is a former price.
test.each([
  { site: "ebay.com.au", shown: "20.00", price: 20, currency: "AUD" },
  { site: "ebay.de", shown: "0,00", price: 0, currency: "EUR" },
  { site: "ebay.com", shown: "1&nbsp;299,00&nbsp;&euro;", price: 1299, currency: "EUR" },
  { site: "ebay.com", shown: "Was US $20.00", price: 15.5, currency: "GBP" },
])("$shown on $site costs $price $currency", ({ site, shown, ...price }) => {
  const declared = `<meta itemprop="price" content="15,50"><meta itemprop="priceCurrency" content="gbp">`;
  const html = `<b data-testid="x-price-primary">${shown}</b>${site === "ebay.com" ? declared : ""}`;
  expect(readItem(html, `https://www.${site}/itm/1`).fields).toMatchObject(price);
});

test("what a page says of the item is told from what it says about buying", () => {
  // Shipping is about buying and is left out. The wide colon is cut from its label, the first
  // "Brand" wins over later ones, and a value that merely repeats its label is dropped.
  const pairs = [
    ["Condition:", "Used: An item that has been used"],
    ["Shipping", "Free"],
    ["Brand ：", "Turn"],
    ["Brand", "Later"],
    ["Same", "same"],
  ];
  // Of the three cells in the first row, the third is ignored. The second row shows that a table
  // doesn't replace a brand already found.
  const rows = `<table><tr><th>Height</th><td>8 cm</td><td>x</td></tr><tr><td>Brand</td><td>Row</td></tr></table>`;
  const html = pairs
    .map(
      ([label, value]) =>
        `<i class="ux-labels-values__labels">${label}</i><i class="ux-labels-values__values">${value}</i>`,
    )
    .join("");
  const { fields } = readItem(html + rows);
  expect(fields.brand).toBe("Turn");
  // "Condition" is the page's own label, while "condition" is the separately derived value; both
  // are kept.
  expect(fields.attributes).toEqual({
    Condition: "Used",
    Brand: "Turn",
    Height: "8 cm",
    ebayItemId: "1234567",
    condition: "Used",
  });
});

test.each([
  ["New other (see details)", "New"],
  ["Pre-owned Read more about the condition", "Pre-owned"],
  ["Open box – like new", "Open box"],
])("the condition %j is %j", (text, condition) => {
  expect(readItem(`<i class="x-item-condition-text">${text}</i>`).fields.attributes).toMatchObject({ condition });
});

// The link with the blank text doesn't count, so 112581 wins over 9. In the last row the name and
// the number come from different links.
test.each([
  [
    `<a href="/b/Home/11700/bn_0">Home</a><a href="/b/Lamps/112581/bn_1">Lamps</a><a href="/b/x/9"> </a>`,
    "Lamps",
    "112581",
  ],
  [`<a href="/Lamps-/20697/i.html">Lamps</a>`, "Lamps", "20697"],
  [`<a href="/b/Lamps">Lamps</a><a href="/x?category=5">More</a>`, "Lamps", "5"],
])("%s leads to the category %s", (html, category, ebayCategoryId) => {
  expect(readItem(html).fields).toMatchObject({ category, attributes: { ebayCategoryId } });
});

// A limit on the quantity field wins over the text, 5 over 3. A limit that is no number, "many",
// is skipped for the next field's 7.
test.each([
  [`<i id="qtyAvailability">More than 10 available</i>`, 10],
  [`<i id="qtyAvailability">3 available</i>`, 3],
  [`<i id="qtyAvailability">1,234 available</i>`, 1234],
  [`<i id="qtyAvailability">3 available</i><input id="qty" max="5">`, 5],
  [`<input name="quantity" max="many"><input name="quantity" data-max="7">`, 7],
  [`<i id="qtyAvailability">Last one</i>`, undefined],
])("%s leaves %s", (html, stock) => {
  expect(readItem(html).fields.stock).toBe(stock);
});

test("pictures are taken in their largest size, each once", () => {
  // Serializing doubles the backslashes, so the slashes are still written as escapes after the
  // script data is parsed, and have to be restored by the picture code.
  const listed = [
    { maxImageUrl: "https:\\u002F\\u002Fi.ebayimg.com/a/s-l500.jpg?set=1" },
    { url: "//other.example/s-l9.jpg?a=1" },
  ];
  // The s-l64 picture grows into the same address as the listed s-l500 one and is dropped along
  // with its text "Again". The pixel is ignored since none of its attributes mark it as an item
  // picture.
  const { media } = readItem(`<script>x = {"fsImgList":${JSON.stringify(listed)}}</script>
    <img class="ux-image" src="https://i.ebayimg.com/a/s-l64.jpg" alt="Again"><img alt="gallery" src="/drawing.SVG">
    <img src="/pixel.gif"><img id="icImg" data-zoom-src="/b.jpg" src="/b-small.jpg" title="B">`);
  expect(media.map(({ url, role, alt }) => [url, role, alt])).toEqual([
    ["https://i.ebayimg.com/a/s-l1600.jpg", "main_image", ""],
    ["https://other.example/s-l9.jpg?a=1", "gallery_image", ""],
    ["https://www.ebay.com/b.jpg", "gallery_image", "B"],
  ]);
});

test("an item without pictures of its own gets what else the page shows, but no drawings", () => {
  // None of these pictures has a describing attribute, so the item itself yields none and the
  // adapter falls back to the page's. The copy with "?w=9" counts as the same picture.
  const html = `<i class="ux-labels-values"></i><img src="/a/logo.svg"><img src="/a.png"><img src="/a.png?w=9">`;
  const site = { siteId: "ebay", siteName: "", pageType: "product", confidence: 1 } as const;
  const { media } = collectEbay({ url: URL, html }, site);
  expect(media.map(({ url }) => url)).toEqual(["https://www.ebay.com/a.png"]);
});

test("the seller's page gives the description, without the links around it", () => {
  const html = `<head><title>eBay</title></head><p>Tall vase</p><p class="tongtool-related">More vases</p> in red`;
  // The fallback text is 600 times 8 characters, 4800 in all, so it has to be cut to reach the
  // expected 4000.
  const descriptionOf = (page: string) =>
    readEbayPage({
      url: URL,
      html: `<meta name="description" content="${"A vase. ".repeat(600)}"><i class="ux-labels-values">`,
      platformPayloads: { ebayDescriptionHtml: { url: "", html: page, error: "" } },
    });
  expect(descriptionOf(html).fields.description).toBe("Tall vase in red");
  // An empty seller's page counts as not captured. The other two warnings come from markup that
  // has neither a title nor a price.
  const withoutPage = descriptionOf("");
  expect(withoutPage.fields.description).toHaveLength(4000);
  expect(withoutPage.warnings).toEqual([
    "eBay description iframe was not captured",
    "eBay title was not found",
    "eBay primary price was not found",
  ]);
});

test.each([
  [`<h1 id="itemTitle">Details about  Vase</h1>`, "Vase"],
  [`<title>Vase | eBay</title>`, "Vase"],
])("%s is titled %j", (html, title) => {
  expect(readItem(html).fields.title).toBe(title);
});

// A scan that went back over the text would take minutes for one of these.
test.each([
  ["marks that are never closed", `<i id="itemTitle" class="ux-labels-values__labels x-price-primary">`],
  ["declared prices without an amount", `<i itemprop="price" content="">`],
  ["colons", `<tr><td>a${":".repeat(100_000)}b</td><td>c</td></tr>`],
  ["texts that never end", `"MSKU":{"a\\"`],
  ["numbers that never come", `itemId   "/itm/a?category=`],
])("a page full of %s is read to its end", (_what, piece) => {
  // Each page comes to about 1.5 million characters. The count is rarely whole, and repeating
  // rounds it down: the row of colons, 100,030 characters long, is repeated 14 times.
  const html = piece.repeat(1_500_000 / piece.length);
  // The number is in the address, so what matters here is that the reading finishes.
  expect(readItem(html).fields.sku).toBe("1234567");
});
