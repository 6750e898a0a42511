/*
 * Checks how models are located, priced and drawn, using real files in temporary folders.
 * serveLibrary gives each test its own library with helpers that place files and send requests.
 * Boxes of different sizes serve as fingerprints: the dimensions in an answer tell which file was
 * read. The later tests go on to batches, the caller's own prices and files that can't be read.
 */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { boxStl } from "../../../testing/model-files.ts";
import { threeMf, zip } from "../../../testing/samples.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { registerProductRender } from "./product-render.ts";

/** Threads start and draw slowly on a busy machine. */
const UNHURRIED = { timeout: 300_000 };

async function serveLibrary() {
  const library = openAssetLibrary();
  const ask = await serveToCaller((app) => registerProductRender(app, library));
  // The same library is served a second time because a picture is raw bytes with headers, which a
  // test has to fetch itself, while ask gives parsed answers.
  const address = await serveRoutes((app) => registerProductRender(app, library));
  return {
    ...library,
    ask,
    put: (name: string, content: string | Uint8Array) => putFile(join(library.DIRS.downloads, name), content),
    analyze: (body: object) => ask("POST /api/analyze-product", body),
    askForPicture: (query: Record<string, string>) =>
      fetch(`${address}/api/render-product-images/image?${new URLSearchParams(query)}`),
  };
}

test("a model of the library is priced by its own file, wherever that lies", UNHURRIED, async () => {
  const { db, put, analyze, DIRS } = await serveLibrary();
  const own = createTestFolder();
  // Each key is also the model's id, and the cubes measure 1 to 5 mm in this order. The loop below
  // relies on that order: the entry at index 2, "indexed", must measure 3.
  const files = {
    uploaded: put("uploaded_box.stl", boxStl([1, 1, 1])),
    copied: put("local_1_Box/box.stl", boxStl([2, 2, 2])),
    indexed: putFile(join(own, "box.stl"), boxStl([3, 3, 3])),
    elsewhere: putFile(join(own, "other.stl"), boxStl([4, 4, 4])),
    nameless: putFile(join(DIRS.images, "old.stl"), boxStl([5, 5, 5])),
  };
  put("box.stl", boxStl([9, 9, 9])); // another model's, with the name that all of them had
  // The upload is found by its localName; the name "box.stl" alone would lead to the 9 mm cube.
  addAsset(db, { id: "uploaded", files: [{ name: "box.stl", localName: "uploaded_box.stl", downloaded: true }] });
  const inFolder = { name: "box.stl", localName: "box.stl", downloaded: true };
  // The folder is relative to the downloads here, and the picture listed first has to be passed
  // over.
  addAsset(db, { id: "copied", folder: "local_1_Box", files: [{ name: "a.png" }, inFolder] });
  // This folder lies outside the library, and the file is found in it by relativePath.
  addAsset(db, { id: "indexed", folder: own, files: [{ name: "box.stl", relativePath: "box.stl" }] });
  // Nothing called gone.stl exists, so the file's recorded path has to be used.
  addAsset(db, { id: "elsewhere", files: [{ name: "box.stl", localName: "gone.stl", path: files.elsewhere }] });
  // The folder is gone and the entry has nothing but a name, so the file is found by that name
  // among the images.
  addAsset(db, { id: "nameless", folder: "gone", files: [{ name: "old.stl" }] });
  for (const [index, [modelId, filePath]] of Object.entries(files).entries()) {
    const x = index + 1;
    expect((await analyze({ modelId })).body).toMatchObject({ filePath, analysis: { dimensions: { x } } });
  }

  // Its own file is missing while a box.stl still lies in the downloads. The answer must be 404,
  // as pricing that other cube would be wrong without anyone noticing.
  addAsset(db, { id: "lost", files: [{ name: "box.stl", localName: "lost_box.stl", downloaded: true }] });
  // Its file does exist in the downloads, so only the deletion can cause the 404.
  addAsset(db, { id: "trashed", deleted: true, files: [inFolder] });
  for (const modelId of ["lost", "trashed", "unknown"]) {
    expect(await analyze({ modelId })).toMatchObject({ status: 404, body: { error: "无法定位模型文件" } });
  }
});

test("pictures are drawn from the STL file, one at a time when only one is asked for", UNHURRIED, async () => {
  const { db, put, ask, askForPicture, analyze, DIRS } = await serveLibrary();
  // The 3MF file comes first and is the one that gets priced, whereas drawing picks the STL file
  // of the same model.
  put("both/a.3mf", threeMf());
  put("both/b.stl", boxStl([100, 100, 2]));
  const files = ["a.3mf", "b.stl"].map((name) => ({ name, localName: name, downloaded: true }));
  addAsset(db, { id: "both", folder: "both", files });
  expect((await analyze({ modelId: "both" })).body.filePath).toMatch(/a\.3mf$/);

  const outDir = join(createTestFolder(), "out");
  const { body } = await ask("POST /api/render-product-images", { modelId: "both", outDir });
  // Answer, list and folder must agree: each picture reported was also written into outDir, which
  // did not exist before.
  expect([body.count, body.images.length, readdirSync(outDir).length]).toEqual([7, 7, 7]); // too flat for the other two
  expect(body.images[1]).toEqual({ label: "front", desc: "正面", path: join(outDir, "front.jpg") });

  const picture = await askForPicture({ modelId: "both", label: "front" });
  expect([picture.headers.get("content-type"), picture.headers.get("cache-control")]).toEqual([
    "image/jpeg",
    "no-cache",
  ]);
  expect((await picture.arrayBuffer()).byteLength).toBeGreaterThan(1000);

  // A model whose folder is gone may be found by a file's name to be priced, but not to be shown.
  putFile(join(DIRS.images, "old.stl"), boxStl([5, 5, 5]));
  addAsset(db, { id: "stale", folder: "gone", files: [{ name: "old.stl" }] });
  expect((await askForPicture({ modelId: "stale" })).status).toBe(404);
  // Pricing still succeeds when the pictures can't be drawn. They become null and don't fail the
  // whole request.
  expect((await ask("POST /api/prepare-product", { modelId: "stale" })).body).toMatchObject({
    cost: { suggestedPrice: 9.9 },
    images: null,
  });
});

test("of many models, one that can't be drawn costs the others nothing", UNHURRIED, async () => {
  const { db, put, ask } = await serveLibrary();
  put("box.stl", boxStl([8, 8, 8]));
  addAsset(db, { id: "box", files: [{ name: "box.stl", localName: "box.stl", downloaded: true }] });
  const outDir = createTestFolder();
  // The model that fails comes first, so this also shows that the batch goes on after a failure.
  const { body } = await ask("POST /api/render-product-images/batch", { modelIds: ["gone", "box"], outDir });
  expect(body).toMatchObject({
    total: 2,
    success: 1,
    failed: 1,
    results: [
      { modelId: "gone", error: "STL数据获取失败", count: 0, images: [] },
      { modelId: "box", count: 9 },
    ],
  });
  // In a batch each model gets a folder named after its id, so that pictures with equal names
  // don't overwrite one another.
  expect(existsSync(join(outDir, "box/detail2.jpg"))).toBe(true);

  // One more than the limit of 20. Repeated ids count each time, so the same model 21 times is
  // refused as well.
  const many = await ask("POST /api/render-product-images/batch", { modelIds: Array(21).fill("box") });
  expect(many).toMatchObject({ status: 400, body: { error: "单批最多20个模型，避免内存溢出" } });
  for (const modelIds of [undefined, "box", []]) {
    const answer = await ask("POST /api/render-product-images/batch", { modelIds });
    expect(answer).toMatchObject({ status: 400, body: { error: "modelIds 数组必填" } });
  }
});

test("prices follow the caller's own figures, written as numbers or as texts", UNHURRIED, async () => {
  const { put, analyze } = await serveLibrary();
  const filePath = put("box.stl", boxStl([50, 50, 50]));
  // An unknown id alone would be answered with 404, so the file path takes precedence over the id.
  const usual = await analyze({ filePath, modelId: "unknown" });
  // A text holding a number counts as that number, 0 is kept as a real figure, and null means the
  // usual value.
  const own = await analyze({ filePath, costPerGram: "1", profitMargin: 0, shippingCost: null });
  expect(usual.body.cost).toMatchObject({ profitMargin: 3.5, shippingCost: 5 });
  const { totalWeight, materialCost, ...prices } = own.body.cost;
  // At a cost of 1 per gram the material costs as much as it weighs, up to rounding.
  expect(materialCost).toBeCloseTo(totalWeight, 2);
  expect(prices).toMatchObject({ profitMargin: 0, shippingCost: 5, suggestedPrice: 9.9 });
  // A decimal comma is refused and not read as 12 or 125, which would give a wrong price in
  // silence.
  const refused = await analyze({ filePath, shippingCost: "12,5" });
  expect(refused).toMatchObject({ status: 400, body: { error: "shippingCost must be a number" } });
});

/** Objects that each name the one before twice: a billion triangles in two kilobytes. */
const doubling = Array.from({ length: 30 }, (_, id) => {
  // The object made here has the id one above the one it names, so the chain runs from object 1,
  // which names the mesh, up to object 30.
  const component = `<component objectid="${id}"/>`;
  return `<object id="${id + 1}"><components>${component}${component}</components></object>`;
});
const mesh = `<object id="0"><mesh><vertex/><vertex x="1"/><vertex y="1"/><triangle v2="1" v3="2"/></mesh></object>`;

test("what can't be read is refused with its reason", UNHURRIED, async () => {
  const { ask, askForPicture, put } = await serveLibrary();
  // Object 0 holds one triangle, object 1 two, object 2 four, and so object 30 would hold 2 to the
  // power of 30, or 1,073,741,824. It has to be refused without being unfolded in memory.
  const hostile = zip({ "3D/3dmodel.model": `<model>${mesh}${doubling.join("")}<item objectid="30"/></model>` });
  const noMesh = "无法获取STL数据（模型不存在或3MF解析失败）";
  // Each row holds a source, then status and error when it is priced, then both again when it is
  // drawn. Pricing tells a file that is not there (404) from one that can't be read (422); drawing
  // answers 404 to both. Only a request that names no source gets the same 400 from the two.
  const refusals = [
    [{}, 400, "modelId 或 filePath 必填", 400, "modelId 或 filePath 必填"],
    [{ filePath: put("a.step", "ISO-10303-21;") }, 422, "模型解析失败", 404, noMesh],
    [{ filePath: put("gone/a.stl", "").replace("gone", "never") }, 404, "无法定位模型文件", 404, noMesh],
    [{ filePath: put("hostile.3mf", hostile) }, 422, "模型解析失败", 404, noMesh],
  ] as const;
  for (const [source, status, error, pictureStatus, pictureError] of refusals) {
    expect(await ask("POST /api/prepare-product", source)).toMatchObject({ status, body: { error } });
    const pictures = await ask("POST /api/render-product-images", source);
    expect(pictures).toMatchObject({ status: pictureStatus, body: { error: pictureError } });
  }
  // This STL file has a header and no triangles. Asked for all pictures, the route answers with an
  // empty list; asked for a single one, it has nothing to show and reports an error.
  const empty = { filePath: put("empty.stl", "solid") };
  expect((await ask("POST /api/render-product-images", empty)).body).toEqual({ count: 0, images: [] });
  expect(await (await askForPicture(empty)).json()).toEqual({ error: "渲染失败" });
});
