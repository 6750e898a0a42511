/*
 * Checks which changes to a product record or its checksums alter the identity and which leave it
 * alone. One product and one checksum record give the reference identity when the module loads,
 * and the cases below vary one of the two and compare. The last test exercises the field-by-field
 * comparison by itself, with records of its own.
 */
import { expect, test } from "vitest";
import {
  compareProductPackIdentityFields,
  modelProductPackChecksums,
  productPackIdentity,
} from "./package-identity.ts";

const [first, second] = ["a".repeat(64), "b".repeat(64)];
/**
 * The attribute keys are sorted as text, so "10" comes before "9", although JavaScript lists 9
 * first in any object with these keys.
 */
const product = {
  title: "Lamp",
  sourceUrl: "https://shop.example/lamp?b=2&a=1",
  media: [{ path: "assets/a.png", url: "https://cdn.example/a.png" }],
  attributes: { "10": "ten", "9": "nine" },
};
/**
 * One digest sits in a record and the other is bare text, since both forms have to count.
 */
const checksums = { files: { "assets/a.png": { sha256: first }, "assets/b.png": second } };
const identity = productPackIdentity(product, checksums);

/**
 * The empty notes vanish like a missing field. In the signed address X-Amz-Date, token and the
 * fragment go and the rest is sorted, which leaves ?a=1&b=2 for both spellings.
 */
const sameProducts = {
  "stored at another time and place": { ...product, updatedAt: "now", packageId: "x", notes: "" },
  "with its fields in another order": Object.fromEntries(Object.entries(product).reverse()),
  "with a signed address": {
    ...product,
    sourceUrl: "https://shop.example/lamp?a=1&X-Amz-Date=1&b=2&token=secret#reviews",
    media: [
      { path: "assets/a.png", localName: "1.png", assetId: "x", checksum: 1, url: "https://cdn.example/a.png?sig=1" },
    ],
  },
};
for (const [what, same] of Object.entries(sameProducts)) {
  test(`a product ${what} is the same`, () => expect(productPackIdentity(same, checksums)).toBe(identity));
}

test("names, order and spelling of the digests don't matter, but the files do", () => {
  // The digests come in reverse order, one with a prefix and capitals. Both files are called x,
  // but the names become assets/0 and assets/1, so neither overwrites the other.
  const stored = modelProductPackChecksums({
    files: [second, `sha256:${first.toUpperCase()}`].map((sha256) => ({ name: "x", checksum: { sha256, bytes: 1 } })),
  });
  expect(productPackIdentity(product, stored)).toBe(identity);
  expect(productPackIdentity(product, { files: { "assets/a.png": first } })).not.toBe(identity);
});

const otherProducts = {
  "another address": { ...product, sourceUrl: "https://shop.example/lamp?a=1&b=3" },
  "another place of a file": { ...product, media: [{ ...product.media[0], path: "assets/b.png" }] },
};
for (const [what, other] of Object.entries(otherProducts)) {
  test(`a product with ${what} is another`, () => expect(productPackIdentity(other, checksums)).not.toBe(identity));
}

test("differences are told in short, and without what lets somebody in", () => {
  const existing = { title: "x".repeat(300), sourceUrl: "https://shop.example/lamp?token=1", stock: 0, variants: [{}] };
  // Null entries are dropped before counting, so this media list counts 1. The equal stock of 0
  // yields no difference.
  const incoming = { sourceUrl: "https://shop.example/lamp?token=2", stock: 0, media: [null, { path: "a" }] };
  const digest = expect.stringMatching(/^[0-9a-f]{16}$/);
  expect(compareProductPackIdentityFields(existing, incoming)).toEqual([
    { field: "title", existing: "x".repeat(240), incoming: null },
    { field: "sourceUrl", existing: "https://shop.example/lamp", incoming: "https://shop.example/lamp" },
    { field: "variants", existing: { count: 1, digest }, incoming: { count: 0, digest } },
    { field: "media", existing: { count: 0, digest }, incoming: { count: 1, digest } },
  ]);
});
