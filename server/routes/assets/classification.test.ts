import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { registerClassificationRoutes } from "./classification.ts";

async function startClassification() {
  const library = openAssetLibrary();
  return { ...library, ask: await serveToCaller((app) => registerClassificationRoutes(app, library)) };
}

test("assets get the tags that their words and files ask for, once", async () => {
  const { db, ask, getModelById, events } = await startClassification();
  addAsset(db, { id: "a", name: "Minimal stand", tags: ["Mine"], files: [{ name: "x.JPG" }, { name: "README" }] });
  addAsset(db, { id: "b", name: "?", tags: ["交通工具"] });
  addAsset(db, { id: "c", name: "?" });
  addAsset(db, { id: "trashed", name: "Dragon", deleted: true });
  expect((await ask("POST /api/auto-classify")).body).toEqual({ success: true, changed: 2 });
  expect((await ask("POST /api/auto-classify")).body).toEqual({ success: true, changed: 0 });
  const tagsOf = (id: string) => getModelById(id)!.tags;
  expect(tagsOf("a")).toEqual(["Mine", "人物/手办", "功能件", "参考图"]);
  expect(tagsOf("b")).toEqual(["交通工具", "机械/工具"]);
  expect([getModelById("c")!.version, tagsOf("trashed")]).toEqual([1, []]);
  expect(db.prepare("SELECT COUNT(*) FROM model_tags WHERE modelId = 'a'").pluck().get()).toBe(4);
  expect(events[0]).toEqual(["system.auto_classify", { changed: 2 }]);
});

test("live assets of one source are duplicates", async () => {
  const { db, ask } = await startClassification();
  for (const id of ["a", "b", "c"]) addAsset(db, { id, modelId: "m1" });
  addAsset(db, { id: "trashed", modelId: "m1", deleted: true });
  addAsset(db, { id: "single", modelId: "m2" });
  for (const id of ["x", "y"]) addAsset(db, { id });
  expect((await ask("GET /api/duplicates")).body).toMatchObject({
    duplicates: [{ modelId: "m1", count: 3, models: [{ id: "a", name: "a", folder: null }, { id: "b" }, { id: "c" }] }],
    total: 2,
  });
});

const libraries = [
  { names: ["Benchy part 1", "Vase", "benchy Part 2"], series: ["Benchy"] },
  { names: ["龙_第1", "龙 龙 第2", "龙 龙 第3"], series: ["龙 龙"] },
  { names: ["Lamp 1", "Lamp 2"], series: ["Lamp 1"] },
  { names: ["Benchy", " benchy"], series: [] },
  { names: ["ab 1", "ab 2"], series: [] },
];
for (const { names, series } of libraries) {
  test(`among ${names.join(", ")} the series are: ${series.join(", ") || "none"}`, async () => {
    const { db, ask } = await startClassification();
    for (const [number, name] of names.entries()) addAsset(db, { id: String(number), name });
    const { body } = await ask("GET /api/series-detect");
    expect(body.series.map(({ seriesName }: { seriesName: string }) => seriesName)).toEqual(series);
  });
}
