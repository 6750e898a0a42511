import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { createLibraryFolder, putFile } from "../../testing/folders.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { createAssetServices } from "./asset-services.ts";

function openServices() {
  const db = openTestLibrary();
  const { dirs } = createLibraryFolder();
  return { db, dirs, ...createAssetServices({ db, DIRS: dirs }) };
}

test("the tag rows become exactly the asset's tags", () => {
  const { db, syncModelTags } = openServices();
  addAsset(db, { id: "a", tags: ["old"] });
  syncModelTags("a", ["Dragon", " dragon ", "", "CASTLE"]);
  expect(db.prepare("SELECT tag FROM model_tags ORDER BY tag").pluck().all()).toEqual(["castle", "dragon"]);
  syncModelTags("a");
  expect(db.prepare("SELECT tag FROM model_tags").all()).toEqual([]);
});

test("a file keeps its row while its names stay, and the asset's totals follow", () => {
  const { db, syncModelFile, getModelById } = openServices();
  addAsset(db, { id: "a" });
  syncModelFile("a", { name: "a.STL", size: 5, downloaded: false });
  syncModelFile("a", { name: "a.STL", size: 7, downloaded: true }, "folder-import");
  syncModelFile("a", { name: "a.STL", localName: "x/a.STL", size: 10, downloaded: true }, "folder-import");
  const rows = db.prepare("SELECT fileType, size, createdBy FROM model_files ORDER BY rowid").all();
  expect(rows).toEqual([
    { fileType: "stl", size: 7, createdBy: "user" },
    { fileType: "stl", size: 10, createdBy: "folder-import" },
  ]);
  expect(getModelById("a")).toMatchObject({ hasDownloads: true, totalSizeBytes: 17, version: 4 });

  const id = db.prepare("SELECT id FROM model_files WHERE size = 7").pluck().get() as string;
  syncModelFile("a", { _fid: id, name: "a.STL", localName: "moved.STL", size: 7 });
  expect(db.prepare("SELECT localName, downloaded FROM model_files WHERE id = ?").get(id)).toEqual({
    localName: "moved.STL",
    downloaded: 0,
  });
});

const TYPES = [
  { was: "other", listed: [], added: "part.gcode", becomes: "3d_model" },
  { was: "3d_model", listed: ["part.stl"], added: "photo.png", becomes: "3d_model" },
  { was: "3d_model", listed: [], added: "table.xlsx", becomes: "spreadsheet" },
  { was: "product", listed: [], added: "photo.png", becomes: "product" },
];
for (const { was, listed, added, becomes } of TYPES) {
  test(`${added} beside ${listed.length} other files makes a ${was} asset ${becomes}`, () => {
    const { db, syncModelFile, getModelById } = openServices();
    addAsset(db, { id: "a", assetType: was, files: listed.map((name) => ({ name })) }, { isMirrored: false });
    syncModelFile("a", { name: added });
    expect(getModelById("a")?.assetType).toBe(becomes);
  });
}

test("assets in the trash are found, unknown ones are null", () => {
  const { db, getModelById } = openServices();
  addAsset(db, { id: "a", deleted: true });
  expect(getModelById("a")?.deleted).toBe(true);
  expect(getModelById("b")).toBeNull();
});

test("a sidecar is removed, a missing one is no error, and no other file can be named", () => {
  const { dirs, deleteMetadata } = openServices();
  const outside = putFile(join(dirs.metadata, "../outside.json"));
  const sidecar = putFile(join(dirs.metadata, "a.json"));
  deleteMetadata("a");
  deleteMetadata("a");
  expect(existsSync(sidecar)).toBe(false);
  for (const id of ["con", "../outside"]) expect(() => deleteMetadata(id)).toThrow("INVALID_METADATA_ID");
  expect(existsSync(outside)).toBe(true);
});
