/*
 * Runs the product tools as a plug-in would, each test against a library of its own, and looks at
 * the answer, the stored record, the events and the files on disk. The tests follow a product from
 * its creation through versioned updates, cleared fields and unreadable input to its cover. Two
 * kinds of failure are told apart: some come back as ok: false with an error text, others are
 * thrown with a status code.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { png } from "../../../testing/samples.ts";
import { readAssetDetail } from "../../assets/asset-detail.ts";
import { readProductLinks } from "../product-asset.ts";
import { createProductTools } from "./product-tools.ts";

/**
 * Each call opens a new library, so tests share no records or events.
 */
function openTools() {
  const library = openAssetLibrary();
  const actors: unknown[] = [];
  // Notes who acted and then passes the event on, so that the library's own list of events still
  // fills.
  const emitEvent: typeof library.emitEvent = (type, actor, id, payload) => {
    actors.push(actor);
    library.emitEvent(type, actor, id, payload);
  };
  // The spread comes first, so that the noting emitEvent replaces the library's own.
  const tools = createProductTools({ ...library, emitEvent });
  // biome-ignore lint/suspicious/noExplicitAny: each tool answers something else
  const run = (name: string, args: object): any =>
    tools[`asset.product.${name}`]!.run({ ...args }, { type: "plugin", id: "shops" });
  const read = (id: string) => readAssetDetail(library.db, id)!;
  return { ...library, actors, run, read };
}

test("a product is made of assets that are there, and every change after that names the version it builds on", () => {
  const { db, run, read, events, actors } = openTools();
  for (const id of ["shade", "bulb"]) addAsset(db, { id });
  addAsset(db, { id: "trashed", deleted: true });
  const metadata = {
    tags: "Light, red",
    notes: "new",
    sourceUrl: "https://a.example/",
    source: { plugin: "collector" },
  };
  // Five ids, of which two count: "bulb" is named twice, "trashed" is deleted and "gone" was never
  // added.
  const linkedAssetIds = ["bulb", "shade", "bulb", "trashed", "gone"];
  const made = run("create_package", { title: " Lamp ", sku: "L1", metadata, linkedAssetIds });
  expect(made).toEqual({ ok: true, assetId: expect.any(String), linkedCount: 2, version: 1 });
  const { assetId } = made;
  // The title loses its blanks, and the tag text becomes a list in lower case. The asset's own
  // sourceUrl stays null because the call names none beside the metadata.
  expect(read(assetId)).toMatchObject({
    name: "Lamp",
    source: "productpack",
    sourceUrl: null,
    notes: "new",
    version: 1,
    tags: ["light", "red"],
    properties: { sku: "L1", platform: "manual", source: { plugin: "collector", captureMethod: "manual" } },
  });
  // The links keep the order in which the call named them, not the one in which the assets were
  // added.
  expect(readProductLinks(db, assetId).map((link) => link.assetId)).toEqual(["bulb", "shade"]);
  // A title of blanks counts as none and gets the fallback name.
  expect(run("create_package", { title: " " }).ok).toBe(true);
  expect(db.prepare("SELECT name FROM models WHERE source = 'productpack'").pluck().all()).toContain("未命名商品包");

  // The object given as "more" is spread last, so it can replace the metadata.
  const update = (expectedVersion: unknown, more: object = {}) =>
    run("upsert_metadata", { assetId, metadata: { title: "Desk lamp", price: 5 }, expectedVersion, ...more });
  // The text "1" is taken as the number 1. The linkedCount is 0 because this call links nothing.
  expect(update("1")).toEqual({ ok: true, assetId, linkedCount: 0, version: 2 });
  const conflict = { expectedVersion: 1, currentVersion: 2 };
  const issues = [expect.objectContaining({ code: "negative" })];
  // An outdated version is a conflict, 409. A missing one, or one that isn't whole, is answered
  // with 428 as if none were named. The last case names the right version, so it gets as far as
  // the variants and fails on the negative price.
  const refusals: [version: unknown, failure: object, more?: object][] = [
    [1, { statusCode: 409, code: "PRODUCTPACK_VERSION_CONFLICT", detail: conflict }],
    [undefined, { statusCode: 428, detail: { currentVersion: 2 } }],
    [1.5, { statusCode: 428 }],
    [2, { statusCode: 400, detail: { issues } }, { metadata: { variants: [{ price: -1 }] } }],
  ];
  for (const [version, failure, more] of refusals) {
    expect(() => update(version, more)).toThrow(expect.objectContaining(failure));
  }
  // Still version 2: the refused updates have changed nothing.
  expect(read(assetId)).toMatchObject({ name: "Desk lamp", version: 2, properties: { price: 5, title: "Desk lamp" } });
  expect(run("upsert_metadata", { assetId: "gone" })).toEqual({ ok: false, error: 'Asset "gone" not found' });
  expect(run("upsert_metadata", {})).toEqual({ ok: false, error: "assetId required" });
  // The event left out belongs to the untitled product made in between.
  const [created, , updated] = events;
  expect([created, updated]).toEqual([
    ["asset.product.created", { assetId, name: "Lamp", linkedCount: 2 }],
    ["asset.product.updated", { assetId, linkedCount: 0 }],
  ]);
  // Creation reports the plug-in as an agent, unlike the cover tool, which hands the actor on as
  // it is.
  expect(actors[0]).toEqual({ type: "agent", id: "shops" });
});

test("a field that is cleared is gone under all its names, and from the asset's own columns", () => {
  const { db, run, read } = openTools();
  // The text is stored under an older name and the weight in two places. If clearing missed one of
  // them, the value would be found again there.
  const properties = { copyText: "Old", weight: 5, logistics: { weightG: 5 }, sku: "L1", title: "Lamp" };
  addAsset(db, { id: "a", name: "Lamp", tags: ["Red"], sourceUrl: "https://a.example/", properties });
  // The version is read anew for each call, as each update raises it.
  const update = (clearFields: string[], metadata: object = {}) =>
    run("upsert_metadata", { assetId: "a", clearFields, metadata, expectedVersion: read("a").version });
  // No brand is stored, yet the update still turns the asset into a product, copies its sourceUrl
  // into the properties and puts its tags in lower case.
  update(["brand"]);
  expect(read("a")).toMatchObject({
    assetType: "product",
    properties: { sourceUrl: "https://a.example/" },
    tags: ["red"],
  });
  // The sku is cleared and given in one call, and the given one wins. The title isn't among the
  // clearable fields, so it stays.
  update(["description", "logistics.weightG", "tags", "sourceUrl", "sku", "title"], { sku: "L2" });
  const asset = read("a");
  expect(asset).toMatchObject({ name: "Lamp", tags: [], sourceUrl: "", properties: { sku: "L2", title: "Lamp" } });
  // The logistics go as a whole, since the weight was all they held.
  for (const field of ["description", "weight", "logistics", "tags", "sourceUrl"]) {
    expect(asset.properties).not.toHaveProperty(field);
  }
});

/**
 * The name is the one that the error has to give, which for a value inside a list or an object is
 * the path to it.
 */
const unreadable: [field: string, metadata: object][] = [
  ["price", { price: "44,50 €" }],
  ["price", { price: { amount: 44.5 } }],
  ["stock", { stock: "viele" }],
  ["weightG", { weightG: "150 g" }],
  ["weight", { weight: "heavy" }],
  ["logistics.weightG", { logistics: { weightG: "150 g" } }],
  ["logistics", { logistics: "150 g" }],
  ["dimensions", { dimensions: { x: 1, y: 2, z: 3 } }],
  ["attributes", { attributes: "colour: red" }],
  ["variants", { variants: "red, blue" }],
  ["variants", { variants: ["red", "blue"] }],
  ["variants.attributes", { variants: [{ title: "Red", attributes: "size: L" }] }],
  ["currency", { currency: { code: "EUR" } }],
  ["shipsFrom", { shipsFrom: { country: "DE" } }],
  ["logistics.dimensions", { logistics: { dimensions: { x: 1, y: 2, z: 3 } } }],
  ["media", { media: "photo.jpg" }],
];
for (const [field, metadata] of unreadable) {
  test(`${JSON.stringify(metadata)} is refused, and takes nothing away`, () => {
    const { db, run, read } = openTools();
    // Stored values for many of the refused fields, so that a field dropped instead of refused
    // would show in the comparison with the record before.
    const stored = {
      price: 5,
      stock: 3,
      attributes: { colour: "red" },
      variants: [{ title: "Red" }],
      media: ["a.png"],
    };
    const { assetId } = run("create_package", {
      metadata: { ...stored, logistics: { weightG: 5, dimensions: "1 x 2", shipsFrom: "DE" } },
    });
    const before = read(assetId);
    // "must be a" also fits "must be an object", so one pattern serves all the forms.
    const refusal = expect.objectContaining({
      statusCode: 400,
      message: expect.stringContaining(`${field} must be a`),
    });
    expect(() => run("upsert_metadata", { assetId, metadata, expectedVersion: 1 })).toThrow(refusal);
    expect(() => run("create_package", { metadata })).toThrow(refusal);
    expect(read(assetId)).toEqual(before);
    // Just the product made at the start: the refused creation has left no row behind.
    expect(db.prepare("SELECT count(*) FROM models").pluck().get()).toBe(1);
  });
}

test("an empty value takes away what is stored, and a weight replaces that of the logistics", () => {
  const { run, read } = openTools();
  const metadata = { price: "12.50", stock: 3, logistics: { weightG: 5, dimensions: "1 x 2" } };
  const { assetId } = run("create_package", { metadata });
  // An empty text and null both mean "take it away", while fields that aren't named stay, such as
  // the dimensions. The weight comes as a text at the top level and has to replace the 5 stored
  // inside the logistics.
  run("upsert_metadata", { assetId, expectedVersion: 1, metadata: { price: "", stock: null, weightG: "150" } });
  const { properties } = read(assetId);
  expect(properties).toMatchObject({ weight: 150, logistics: { weightG: 150, dimensions: "1 x 2" } });
  for (const field of ["price", "stock"]) expect(properties).not.toHaveProperty(field);
});

test("a model that becomes a product has no parcel yet", () => {
  const { db, run, read } = openTools();
  // The size of a model, in the form of an object; it must not be read as the size of a parcel.
  addAsset(db, { id: "cube", properties: { dimensions: { x: 21, y: 21, z: 21 } } });
  // Even an update without metadata makes the asset a product.
  run("upsert_metadata", { assetId: "cube", expectedVersion: 1 });
  expect(read("cube")).toMatchObject({ assetType: "product" });
  expect(read("cube").properties).not.toHaveProperty("logistics");
});

test("one of a product's own pictures becomes its cover", async () => {
  const { db, DIRS, run, read, actors } = openTools();
  // One file for each outcome: a picture, a text with a picture's extension, a file that isn't on
  // disk, and one whose extension is no picture's.
  const names = ["photo.JPEG", "text.png", "gone.png", "part.stl"];
  // Stored with a folder, while the calls below give the bare name.
  const files = names.map((name) => ({ name, localName: `sub/${name}`, downloaded: true }));
  addAsset(db, { id: "lamp", assetType: "product", folder: "lamp", files });
  addAsset(db, { id: "other" });
  // PNG content under a JPEG name: the content has to be a picture, but it needn't match the
  // extension.
  putFile(join(DIRS.downloads, "lamp/sub/photo.JPEG"), png());
  putFile(join(DIRS.downloads, "lamp/sub/text.png"), "text");
  const set = (localName: string, more = {}) => run("set_cover_from_file", { assetId: "lamp", localName, ...more });
  const refusals = {
    "text.png": "Cover source is not a displayable image file",
    "gone.png": "Cover source file is missing on disk",
    "part.stl": "Cover source must be an image file",
    "../../other.png": "Downloaded file is not attached to this asset",
    "": "localName required",
  };
  for (const [name, error] of Object.entries(refusals)) expect(await set(name)).toEqual({ ok: false, error });
  // The asset's type is checked before its files, so the made-up name "x" doesn't matter.
  expect((await set("x", { assetId: "other" })).error).toBe("Asset is not a ProductPack");

  const cover = "lamp_productpack_cover.jpg";
  expect(await set("photo.JPEG")).toEqual({ ok: true, assetId: "lamp", cover, localName: "photo.JPEG" });
  expect(readFileSync(join(DIRS.covers, cover))).toEqual(png());
  expect(read("lamp")).toMatchObject({ cover, version: 2 });
  // A single actor: none of the refused calls has sent an event.
  expect(actors).toEqual([{ type: "plugin", id: "shops" }]);
  // The file is still a plain text here, but a cover that stays is answered before the file is
  // looked at.
  expect(await set("text.png")).toEqual({ ok: true, assetId: "lamp", cover, skipped: true, reason: "cover_exists" });
  putFile(join(DIRS.downloads, "lamp/sub/text.png"), "<?xml version='1.0'?>\n<svg/>");
  await set("text.png", { replace: true });
  // The extension comes from the file's name although the content is now SVG. The old ".jpg" is
  // gone, so replacing a cover leaves no second file.
  expect(readdirSync(DIRS.covers)).toEqual(["lamp_productpack_cover.png"]);
});
