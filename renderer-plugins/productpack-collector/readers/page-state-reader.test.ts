/*
 * Checks which page states are found and parsed, and how title, price and currency are taken from
 * the product in them. Each test puts a small literal into script markup and goes through
 * `readState` alone.
 */
import { expect, test } from "vitest";
import { readState } from "./page-state-reader.ts";

const NONE = "No supported page state found";
const VASE = `{"name":"Vase","price":5}`;

// In the second row the JSON is cut off, so the `__NUXT__` literal is read instead. In the fourth,
// `go()` follows the literal, so the nearest bracket before a script's end lies in the next
// script, and the text between can't be parsed. The last record scores 2 for its title and 1 for
// its description, one short of the 4 needed.
test.each([
  { page: `<script id="__NEXT_DATA__" type="application/json">{"props":${VASE}}</script>`, title: "Vase" },
  { page: `<script id='__NEXT_DATA__'>{"props":</script><script>window.__NUXT__ = ${VASE} </script>`, title: "Vase" },
  { page: `<script>window.__NUXT__={name:'Anna\\'s "Vase"',price:5};\n</script>`, title: `Anna's "Vase"` },
  { page: `<script>window.__NUXT__={data:{a:1}};go()</script><script>x={name:'V',price:5}</script>`, warning: NONE },
  { page: `<script>window.__NUXT__={name:steal(),price:5}</script>`, warning: NONE },
  { page: `<script>window.__NUXT__=(function(a){return ${VASE}}(1))</script>`, warning: NONE },
  { page: `<script>window.__NUXT__={`, warning: NONE },
  { page: "", warning: NONE },
  {
    page: `<script id="__NEXT_DATA__">{"title":"Shop","description":"","id":1}</script>`,
    warning: "No product-like object found in page state",
  },
])("the state of $page holds $title", ({ page, title, warning }) => {
  const { fields, warnings } = readState(page);
  expect(fields.title).toBe(title);
  expect(warnings).toEqual(warning ? [warning] : []);
});

// A price given as text brings its own currency or none: "12.99" leaves it empty although the
// record says EUR. A number takes the record's.
test.each([
  { product: { title: "Product Details", price: "12.99", currency: "EUR" }, title: "", price: 12.99, currency: "" },
  { product: { name: "Vase", price: "€1.299,00" }, title: "Vase", price: 1299, currency: "EUR" },
  { product: { name: "Vase", salePrice: 8, currency: "USD" }, title: "Vase", price: 8, currency: "USD" },
  { product: { name: "Vase", price: { now: 8 } }, title: "Vase", price: undefined, currency: "" },
])("$product is $title for $price $currency", ({ product, ...expected }) => {
  const { fields } = readState(`<script id="__NEXT_DATA__">${JSON.stringify(product)}</script>`);
  expect({ title: fields.title, price: fields.price, currency: fields.currency }).toEqual(expected);
});

test("a price of zero and an empty list of variants have no source", () => {
  const { fields, fieldSources } = readState(`<script id="__NEXT_DATA__">{"name":"Vase","price":0}</script>`);
  expect(fields).toMatchObject({ price: 0, variants: [] });
  expect(Object.keys(fieldSources)).toEqual(["title"]);
});
