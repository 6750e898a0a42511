import { expect, test } from "vitest";
import { absolutizeUrl, parseSrcset } from "./addresses.ts";
import { flattenObject, parseLooseJson } from "./decoded-data.ts";
import { cleanText, elements, getAttrs, getMetaContent } from "./markup.ts";
import { findPriceText, parsePrice } from "./price-text.ts";

test.each([
  ["a &amp;lt;b&amp;gt; c", "a c"],
  ["&lt;script&gt;alert(1)&lt;/script&gt;Cup<style>p{}</style>", "Cup"],
  ["Cup <script>if (a < b) document.write('<b>')</SCRIPT > blue", "Cup blue"],
  ["<scripted>5 < 6 &quot;cm&quot;", '5 < 6 "cm"'],
  ["x\u00a0\u00a0y\n", "x y"],
  ["Anna&rsquo;s&nbsp;&#8222;gr&ouml;&szlig;te&#x201C; &Ouml;se &#146;18", "Anna’s „größte“ Öse ’18"],
  ["&unknown; &#0; &#xD800; &#9999999; AT&T &", "&unknown; &#0; &#xD800; &#9999999; AT&T &"],
  [12, "12"],
  [["red", ["blue", null], 0], "red,blue,,0"],
  [[{ name: "Cup" }, "blue", { name: "red" }], "blue"],
  [undefined, ""],
])("%j says %j", (value, text) => {
  expect(cleanText(value)).toBe(text);
});

test("attributes are read however they are written", () => {
  const tag = `<img SRC=a.jpg?x=1 alt="5 &quot;cm&quot;" data-src = 'b.jpg' title="" lazy @click=go>`;
  expect(getAttrs(tag)).toEqual({ src: "a.jpg?x=1", alt: '5 "cm"', "data-src": "b.jpg", title: "", "@click": "go" });
});

test("an element ends at the next closing tag, and one that is never closed is none", () => {
  const contentsOf = (markup: string) => Array.from(elements(markup, ["td", "th"]), ({ content }) => content);
  expect(contentsOf("<TD>a</td><th x='1'>b</TH><thead><td><b>c</b></td><td>d")).toEqual(["a", "b", "<b>c</b>"]);
});

test("the first filled meta tag of the page counts, not the first name", () => {
  const markup = `<meta name="og:title" content=""><meta content="Mug" name="twitter:title"><meta property="OG:title" content="Cup">`;
  expect(getMetaContent(markup, ["og:title", "twitter:title"])).toBe("Mug");
});

test("addresses are whole as soon as they can be", () => {
  const page = "https://shop.example/cups/";
  expect(parseSrcset("a.jpg 1x, /b.jpg 2x, , data:image/png;base64 3x", page)).toEqual([
    "https://shop.example/cups/a.jpg",
    "https://shop.example/b.jpg",
  ]);
  expect(absolutizeUrl(" a.jpg ")).toBe("a.jpg");
  for (const address of ["Blob:x", "java\nscript:alert(1)", 7]) expect(absolutizeUrl(address, page)).toBe("");
});

test.each([
  ["€12,50", 12.5, "EUR"],
  ["1.299,00 €", 1299, ""],
  ["€ 1 299,- each", 1299, "EUR"],
  ["CNY 99.5", 99.5, "CNY"],
  ["¥300", 300, "JPY"],
  ["￥300", 300, "CNY"],
  ["Was 20 now $15", 20, ""],
  ["free", undefined, undefined],
])("%s costs %s %s", (text, price, currency) => {
  expect(parsePrice(text)).toEqual(price === undefined ? {} : { price, currency });
});

test("the price of a page is what is named so, else the first with a mark", () => {
  const named = `<p class="count">3</p><p class="sale-price"><b>€ 1.299,00</b></p>`;
  expect(findPriceText(named)).toBe("€ 1.299,00");
  expect(findPriceText(`<p class="price">${"x".repeat(200)}5</p> 7 cups for eur 1.299,00.`)).toBe("eur 1.299,00");
  expect(parsePrice(findPriceText("<p>7 cups for € 1.299,-</p>"))).toEqual({ price: 1299, currency: "EUR" });
});

test("a price keeps its thousands, however its blanks are written", () => {
  for (const blank of ["&nbsp;", "&#160;", "&#x202f;", "&amp;nbsp;"]) {
    const text = findPriceText(`<p class="price">1${blank}299,00${blank}&euro;</p>`);
    expect(parsePrice(text).price).toBe(1299);
  }
});

test("data written as a script writes it is read, and code isn't", () => {
  const read = parseLooseJson(String.raw`{name: 'It\'s a "cup"', sizes: ['L', {$x: null}], }`.replace(", }", "}"));
  expect(read).toEqual({ name: `It's a "cup"`, sizes: ["L", { $x: null }] });
  for (const code of ["load({name: 'Cup'})", "{name: 1 + 1}", "{name: 'never ends", ""]) {
    expect(parseLooseJson(code)).toBeUndefined();
  }
});

test("records are found in the order in which they stand", () => {
  const data = { a: [{ b: 1 }, [{ c: { d: 1 } }]], e: { f: 1 } };
  expect([...flattenObject(data)]).toEqual([data, { b: 1 }, { c: { d: 1 } }, { d: 1 }, { f: 1 }]);
});
