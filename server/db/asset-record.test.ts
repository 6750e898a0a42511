import { expect, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { type ModelRow, modelToRow, rowToModel } from "./asset-record.ts";

function storedRow(changes: Partial<ModelRow>): ModelRow {
  const db = openTestLibrary();
  addAsset(db, { id: "a" });
  for (const [column, value] of Object.entries(changes)) db.prepare(`UPDATE models SET ${column} = ?`).run(value);
  return db.prepare<[], ModelRow>("SELECT * FROM models").get()!;
}

test("an empty record becomes a complete row that a library takes and gives back", () => {
  const row = modelToRow({});
  expect(row).toMatchObject({ name: "Unnamed", source: "local", status: 2, properties_json: "{}", sync_state: "ok" });
  expect(Object.keys(storedRow({})).sort()).toEqual(Object.keys(row).sort());
});

test("a list that can't be read is empty, other broken JSON is nothing", () => {
  const record = rowToModel(storedRow({ files: '{"name":"a.stl"}', tags: "not JSON", dimensions: "{", versions: "" }));
  expect(record).toMatchObject({ files: [], tags: [], dimensions: null, versions: [] });
});

test("the thin form lacks the camel-case names and takes a volume of 0 for unknown", () => {
  const row = storedRow({ volumeCm3: 0, triangles: 12, metaSourceMap: '{"name":"site"}', mime_type: "model/stl" });
  const full = rowToModel(row);
  const thin = rowToModel(row, { thin: true });
  expect(full).toMatchObject({ volumeCm3: 0, metaSourceMap: { name: "site" }, mimeType: "model/stl" });
  expect(thin).toMatchObject({ volumeCm3: null, triangles: 12, mime_type: "model/stl" });
  const twins = ["metaSourceMap", "mimeType", "analysisStatus", "previewStatus", "inboxStatus", "syncState"];
  expect(Object.keys(thin)).toEqual(Object.keys(full).filter((key) => !twins.includes(key)));
  expect(Object.keys(modelToRow({}, { thin: true }))).toHaveLength(40);
});

test("of two names for one value, the column's own wins", () => {
  expect(modelToRow({ mimeType: "model/stl" }).mime_type).toBe("model/stl");
  expect(modelToRow({ mimeType: "model/stl", mime_type: "image/png" }).mime_type).toBe("image/png");
});
