import { expect, test } from "vitest";
import { createRawProductContract } from "./raw-product-contract.ts";

const { normalize } = createRawProductContract();
const product = {
  rawVersion: "0.1.0",
  sourceUrl: "https://shop.example/%E8%8A%B1?id=7#photos",
  sourcePlatform: "shop.example",
  site: { siteId: "shop" },
  fields: { title: "花瓶", setCookie: "", "": null },
  media: [{ type: "image", url: "https://img.example/a.jpg" }],
  attachments: [],
  fieldSources: { title: "page" },
  warnings: ["No price."],
  evidence: { isVisible: true },
};
const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)]);

test("a product is copied, and nobody can change the copy", () => {
  const given = structuredClone(product);
  const copy = normalize(given);
  given.media[0]!.url = "";
  expect(copy).toStrictEqual(product);
  expect(Object.keys(copy)).toEqual(Object.keys(product));
  expect([copy, copy.site, copy.media, copy.media[0]].every(Object.isFrozen)).toBe(true);
  expect(normalize({ ...product, site: { a: nested(15) } })).toBeTruthy();
});

const shared = { a: 1 };
const refused: [what: string, part: object, reason?: string][] = [
  ["another version", { rawVersion: "0.1" }],
  ["a member too many", { price: 1 }],
  ["a member missing", { evidence: undefined }],
  ["a page of another spelling", { sourceUrl: "https://Shop.example/" }],
  ["a page with a password", { sourceUrl: "https://me:secret@shop.example/" }],
  ["a page that is a file", { sourceUrl: "file:///etc/passwd" }],
  ["too long an address", { sourceUrl: `https://shop.example/${"a".repeat(4_096)}` }],
  ["a platform in capitals", { sourcePlatform: "Shop" }],
  ["a list for a record", { site: [] }],
  ["a record for a list", { media: {} }],
  ["a part that occurs twice", { site: shared, evidence: shared }],
  ["too deep a part", { site: { a: nested(16) } }],
  [
    "too many values",
    {
      media: Array(999)
        .fill(0)
        .map(() => Array(10).fill(0)),
    },
  ],
  ["too long a text", { fields: { title: "红".repeat(100_000) } }],
  ["a date", { evidence: { at: new Date() } }],
  ["a login", { evidence: { request: [{ "Access-Token": "" }] } }, "forbidden"],
  ["a session", { fields: { Session: 1 } }, "forbidden"],
  ["a login in too large a record", { site: { token: 1, ...Object.fromEntries([...Array(256).keys()].entries()) } }],
];
for (const [what, part, reason = "invalid"] of refused) {
  test(`a product with ${what} is refused`, () => {
    const code = `raw_product_contract_${reason}`;
    expect(() => normalize({ ...product, ...part })).toThrow(expect.objectContaining({ code }));
  });
}
