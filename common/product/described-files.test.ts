/*
 * Checks how media items are matched to files by owner and name. Each case in the table runs
 * findDescribedFiles on the same five files with "lamp" as the product, so an item without an
 * assetId is looked up among the lamp's files.
 */
import { expect, test } from "vitest";
import { findDescribedFiles } from "./described-files.ts";

const own = { assetId: "lamp", localName: "photo.png", name: "photo.png" };
const second = { assetId: "lamp", localName: "photo_2.png", name: "photo.png" };
const linked = { assetId: "bulb", localName: "photo.png", name: "photo.png" };
const inFolder = { assetId: "set", localName: "back/photo.png", name: "photo.png" };
const besideFolder = { assetId: "set", localName: "photo.png", name: "photo.png" };
/**
 * Although inFolder stands before besideFolder, whole names are indexed for all files before last
 * segments, so the key "set:photo.png" still goes to besideFolder.
 */
const files = [own, second, linked, inFolder, besideFolder];

type Item = Partial<typeof own> & { path?: string };

const cases: { what: string; items: Item[]; found: (typeof own | null)[] }[] = [
  { what: "the product's own", items: [{ name: "photo.png" }], found: [own] },
  { what: "a linked asset's", items: [{ assetId: "bulb", path: "assets\\images\\photo.png" }], found: [linked] },
  { what: "nobody's", items: [{ assetId: "gone", name: "photo.png" }, { name: "other.png" }], found: [null, null] },
  {
    what: "each its own, though they are called the same",
    items: [
      { assetId: "lamp", localName: "photo_2.png", name: "photo.png" },
      { assetId: "lamp", localName: "photo.png", name: "photo.png" },
    ],
    found: [second, own],
  },
  {
    what: "the one that still bears its name on disk",
    items: [
      { localName: "replaced.png", name: "photo.png" },
      { localName: "photo.png", name: "photo.png" },
    ],
    found: [null, own],
  },
  {
    what: "the file of that folder, not one of the same name",
    items: [besideFolder, inFolder],
    found: [besideFolder, inFolder],
  },
  { what: "one file once", items: [{ name: "photo_2.png" }, { name: "photo_2.png" }], found: [second, null] },
];
for (const { what, items, found } of cases) {
  test(`media items describe ${what}`, () => {
    const described = findDescribedFiles("lamp", items, files);
    // The map is keyed by the item object itself, so two items with equal fields count separately;
    // a missing entry becomes null to match the table.
    expect(items.map((item) => described.get(item) ?? null)).toEqual(found);
  });
}
