import { expect, test } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { seededRandom } from "../../../testing/seeded-random.ts";
import { createModelList } from "./model-list.ts";

const HOUR_MS = 3_600_000;
const hoursAgo = (hours: number) => new Date(Date.now() - hours * HOUR_MS).toISOString();

function openFilledLibrary() {
  const db = openTestLibrary();
  db.exec(`
    INSERT INTO collections (id, name, type, rules) VALUES
      ('shelf', 'Shelf', 'normal', '[]'),
      ('smart', 'Smart', 'smart', '[{"field":"tag","op":"has","value":"dragon"},{"field":"rating","op":"lte","value":"4"}]'),
      ('inches', 'Inches', 'smart', '[{"field":"tag","op":"eq","value":"8\\" ring"}]')
  `);
  addAsset(db, {
    id: "dragon",
    name: "Dragon egg",
    code: "3D-AAAA-0001",
    tags: ["Dragon", "castle"],
    rating: 4,
    source: "Site",
    addedAt: hoursAgo(1),
    collectionId: "shelf",
    files: [
      { name: "egg.stl", localName: "egg.stl", downloaded: true },
      { name: "egg2.stl", localName: "egg2.stl" },
    ],
  });
  addAsset(db, {
    id: "cat",
    name: "招财猫",
    notes: "brings 100% luck",
    tags: ["castle", '8" ring'],
    rating: 5,
    printCount: 2,
    isFavorite: true,
    colorLabel: "red",
    addedAt: hoursAgo(50),
    files: [{ name: "cat.3mf", url: "https://example.org/cat.3mf", downloaded: true }],
  });
  addAsset(db, {
    id: "photo",
    name: "X-Wing (2)",
    assetType: "image",
    addedAt: hoursAgo(24 * 8),
    files: [],
    inbox_status: "inbox",
  });
  const listedOnly = [{ name: "old.STL", localName: "old.png", downloaded: true }, { archivePath: "a.zip::b.stl" }];
  addAsset(db, { id: "old", name: "old", addedAt: hoursAgo(24 * 400), files: listedOnly }, { isMirrored: false });
  addAsset(db, { id: "trashed", name: "Dragon", deleted: true, rating: 5, status: 1 });
  db.exec("INSERT INTO model_collections (modelId, collectionId) VALUES ('cat', 'shelf')");
  return db;
}

const QUERIES: [query: Record<string, string | string[]>, found: string[]][] = [
  [{}, ["dragon", "cat", "photo", "old"]],
  [{ trash: "0" }, ["trashed"]],
  [{ q: "ragon" }, ["dragon"]],
  [{ q: "招财" }, ["cat"]],
  [{ q: "猫" }, ["cat"]],
  [{ q: "aaaa-00" }, ["dragon"]],
  [{ q: "X-Wing (2)" }, ["photo"]],
  [{ q: "AND" }, []],
  [{ q: "('\"); DROP TABLE models --" }, []],
  [{ tags: " Castle, dragon,," }, ["dragon"]],
  [{ tag_any: ["dragon", "castle"] }, ["dragon", "cat"]],
  [{ collection: "shelf" }, ["dragon"]],
  [{ project_any: "shelf" }, ["dragon", "cat"]],
  [{ collection: "smart" }, ["dragon"]],
  [{ collection: "inches" }, ["cat"]],
  [{ collection: "printed" }, ["cat"]],
  [{ collection: "unprinted", rating: "1" }, ["dragon"]],
  [{ collection: "nofiles" }, ["photo", "old"]],
  [{ collection: "recent" }, ["dragon", "cat"]],
  [{ date_range: "1D" }, ["dragon"]],
  [{ date_range: "constructor" }, ["dragon", "cat", "photo", "old"]],
  [{ status: "0" }, ["dragon", "cat", "photo", "old"]],
  [{ status: "7" }, []],
  [{ rating_any: "5.5,6" }, ["cat"]],
  [{ rating_any: "6" }, ["dragon", "cat", "photo", "old"]],
  [{ color_any: "red,none" }, ["dragon", "cat", "photo", "old"]],
  [{ color_any: "none" }, ["dragon", "photo", "old"]],
  [{ favorite_state: "not_favorite" }, ["dragon", "photo", "old"]],
  [{ favorite_state: "not_favorite,favorite" }, ["dragon", "cat", "photo", "old"]],
  [{ inbox_any: "inbox,unknown" }, ["photo"]],
  [{ cover_state: "missing" }, ["dragon", "cat", "photo"]],
  [{ file_state: "local" }, ["dragon"]],
  [{ file_state: "remote,none" }, ["cat", "photo", "old"]],
  [{ file_format: ".STL, 3mf" }, ["dragon", "cat", "old"]],
  [{ source: "local", asset_type: "image,3d_model", file_format: "stl" }, ["old"]],
];
for (const [query, found] of QUERIES) {
  test(`${JSON.stringify(query)} lists ${found.join(", ") || "nothing"}`, () => {
    const answer = createModelList(openFilledLibrary())(query);
    expect(answer.models.map((model) => model.id)).toEqual(found);
    expect(answer).toMatchObject({ total: found.length, pages: found.length > 0 ? 1 : 0 });
  });
}

test("a name from a Mac, with its letters taken apart, is found as it is typed", () => {
  const db = openTestLibrary();
  for (const form of ["NFC", "NFD"]) addAsset(db, { id: form, name: "Größe".normalize(form) });
  const list = createModelList(db);
  for (const form of ["NFC", "NFD"]) expect(list({ q: "größe".normalize(form) }).total).toBe(2);
});

test("an offset counts in assets, unless a page is named", () => {
  const list = createModelList(openFilledLibrary());
  const found = (query: object) => list({ limit: "2", ...query }).models.map((model) => model.id);
  expect([found({ offset: "1" }), found({ offset: "4" })]).toEqual([["cat", "photo"], []]);
  expect(found({ offset: "1", page: "" })).toEqual(["cat", "photo"]);
  expect(found({ offset: "1", page: "2" })).toEqual(["photo", "old"]);
  for (const offset of ["0", "-1", "first"]) expect(found({ offset })).toEqual(found({}));
});

test("each facet counts what the filters of the others leave", () => {
  const list = createModelList(openFilledLibrary());
  const all = list({});
  expect(all.summary).toEqual({ assets: 4, files: 3 });
  expect(all.facets).toEqual({
    assetTypes: [
      { value: "3d_model", count: 3 },
      { value: "image", count: 1 },
    ],
    fileFormats: [
      { value: "stl", count: 2 },
      { value: "3mf", count: 1 },
    ],
    fileStates: [
      { value: "local", count: 1 },
      { value: "remote", count: 1 },
      { value: "none", count: 2 },
    ],
    sources: [
      { value: "local", count: 3 },
      { value: "Site", count: 1 },
    ],
  });
  const { facets, total } = list({ source: "Site" });
  expect(total).toBe(1);
  expect(facets.sources).toEqual(all.facets.sources);
  expect(facets.assetTypes).toEqual([{ value: "3d_model", count: 1 }]);
  expect(facets.fileFormats).toEqual([{ value: "stl", count: 1 }]);
});

test("a large library is counted alike by its indexes and asset by asset", () => {
  const db = openTestLibrary();
  const random = seededRandom(7);
  const pick = <Value>(...values: Value[]) => values[Math.floor(random() * values.length)]!;
  const addModel = db.prepare("INSERT INTO models (id, assetType, source, deleted, files) VALUES (?, ?, ?, ?, ?)");
  const addFile = db.prepare(
    "INSERT INTO model_files (modelId, name, localName, fileType, downloaded) VALUES (?, 'x', ?, ?, ?)",
  );
  db.transaction(() => {
    for (let id = 0; id < 12_000; id++) {
      const files = pick("[]", '[{"name":"a.obj"}]', "{");
      addModel.run(`${id}`, pick("image", "other", "", null), pick("a", "", null), pick(0, 0, 0, 0, 0, 0, 1), files);
    }
    for (let file = 0; file < 15_000; file++) {
      const owner = Math.floor(random() * 12_000);
      addFile.run(`${owner}`, pick("f", "", null), pick("stl", "png", "", null), pick(0, 1));
    }
  })();
  const list = createModelList(db);
  const byIndexes = list({});
  const oneByOne = list({ rating_any: "0" });
  expect(oneByOne.total).toBeGreaterThan(10_000);
  expect(oneByOne).toEqual(byIndexes);
  expect(byIndexes.facets.sources.map((entry) => entry.value)).toEqual(["unknown", "a"]);
  for (const { value, count } of byIndexes.facets.fileStates) expect(list({ file_state: value }).total).toBe(count);
  for (const { value, count } of byIndexes.facets.fileFormats) expect(list({ file_format: value }).total).toBe(count);
});

test("pages neither repeat nor skip an asset, however many are alike", () => {
  const db = openTestLibrary();
  for (let index = 0; index < 23; index++) {
    addAsset(db, {
      id: `a${(index * 7) % 23}`,
      name: index % 2 ? "Same" : "same",
      addedAt: "2026-01-01",
      rating: index % 3,
    });
  }
  const list = createModelList(db);
  const idsOf = (query: Record<string, string>) => list(query).models.map((model) => model.id);
  for (const sort of ["date", "date_asc", "name", "name_desc", "rating", "size", "print", "order_asc", "constructor"]) {
    const pages = [1, 2, 3, 4, 5].map((page) => idsOf({ sort, limit: "5", page: String(page) }));
    expect(pages.flat()).toEqual(idsOf({ sort }));
    expect(new Set(pages.flat()).size).toBe(23);
  }
  expect(idsOf({ sort: "date_asc" })).toEqual(idsOf({ sort: "date" }).reverse());
  expect(idsOf({ sort: "name_desc" })).toEqual(idsOf({ sort: "name" }).reverse());
});

test("a page and its size are brought within their bounds", () => {
  const db = openTestLibrary();
  for (let index = 0; index < 50; index++) addAsset(db, { id: `a${index}` });
  const list = createModelList(db);
  const sizes = [undefined, "0", "-5", "20000"].map((limit) => list({ limit }).models.length);
  expect(sizes).toEqual([48, 48, 1, 50]);
  expect(list({ page: "-3" })).toMatchObject({ page: 1, pages: 2, total: 50 });
  expect(list({ page: "9e99", limit: "10000" })).toMatchObject({ models: [], total: 50 });
  expect(list({ page: "9".repeat(30) })).toMatchObject({ models: [], total: 50 });
});
