/*
 * Checks that the rows written for a new asset fit together and that a failed insert leaves none
 * of them. The cases at the top pair a description with the columns and file places expected from
 * it; the last test makes one insert fail inside a larger transaction.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import { createAssetInsert, type NewAsset } from "./new-asset-rows.ts";

const describeAsset = (id: string, more: Partial<NewAsset>) => ({ id, code: id, name: id, source: "local", ...more });

/**
 * The only one of the three that counts as a copy in the library. `packed` has no local name and
 * `remote` isn't downloaded.
 */
const copy = { name: "Wing.STL", localName: "wing.stl", downloaded: true, size: 5 };
const packed = { name: "tail.stl", archivePath: "a.zip::tail.stl", downloaded: true, size: 100 };
const remote = { name: "photo.png", localName: null, downloaded: false, size: 7 };
/**
 * The version is 1 plus the number of copies. With `copy` and `packed` it is 2 and the size 5, not
 * 105; without any copy, the sizes of all files count, as the 7 of `remote`.
 */
const cases = [
  { has: "no file", more: {}, row: { assetType: "3d_model", version: 1, hasDownloads: 0 }, places: [] },
  {
    has: "a folder of its own",
    more: { folder: "Dragon", files: [copy, packed] },
    row: { assetType: "3d_model", version: 2, hasDownloads: 1, totalSizeBytes: 5 },
    places: [join("Dragon", "wing.stl")],
  },
  {
    has: "a type that its files don't tell",
    more: { assetType: "product", files: [copy] },
    row: { assetType: "product", version: 2 },
    places: ["wing.stl"],
  },
  {
    has: "only files that lie elsewhere",
    more: { files: [remote] },
    row: { assetType: "image", version: 1, hasDownloads: 0, totalSizeBytes: 7 },
    places: [],
  },
];
for (const { has, more, row, places } of cases) {
  test(`the rows of a new asset with ${has} agree with each other`, () => {
    const db = openTestLibrary();
    createAssetInsert(db)(describeAsset("a", more));
    expect(db.prepare("SELECT * FROM models").get()).toMatchObject(row);
    expect(db.prepare("SELECT localName FROM model_files").pluck().all()).toEqual(places);
  });
}

test("of several assets in one transaction, the one that fails leaves no row, and the others stay", () => {
  const db = openTestLibrary();
  // The trigger refuses a file by its name, so an insert can fail after other rows of the same
  // asset are written.
  db.exec(`
    INSERT INTO collections (id, name) VALUES ('shelf', 'Shelf');
    CREATE TRIGGER refuse BEFORE INSERT ON model_files WHEN NEW.name = 'refused'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END
  `);
  const insertAsset = createAssetInsert(db);
  db.transaction(() => {
    insertAsset(describeAsset("a", { collectionId: "shelf", tags: ["Big"] }));
    // The first file goes in before the second is refused, so there is a file row to undo as well.
    const files = [copy, { ...copy, name: "refused" }];
    // The error is caught inside the outer transaction, which goes on: only the rows of `b` may be
    // undone.
    expect(() => insertAsset(describeAsset("b", { collectionId: "shelf", tags: ["Big"], files }))).toThrow("disk full");
    // No such collection exists, so the asset is stored without one instead of failing.
    insertAsset(describeAsset("c", { collectionId: "deleted meanwhile" }));
  })();
  const list = (query: string) => db.prepare(query).raw().all();
  expect(list("SELECT id, collectionId FROM models")).toEqual([
    ["a", "shelf"],
    ["c", null],
  ]);
  // The tag is stored in lower case, and `b` has left none.
  expect(list("SELECT * FROM model_tags")).toEqual([["a", "big"]]);
  expect(list("SELECT modelId, collectionId FROM model_collections")).toEqual([["a", "shelf"]]);
  expect(list("SELECT * FROM model_files")).toEqual([]);
});
