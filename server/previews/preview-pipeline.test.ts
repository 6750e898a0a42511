/*
 * Runs the preview pipeline on small files and checks the name it answers, the files left in the
 * covers folder and the asset's row. The built-in adapters aren't replaced, so their pictures come
 * through the cover threads. The list of adapters belongs to the module: what a test registers
 * stays there for the tests after it.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { binaryStl, png } from "../../testing/samples.ts";
import { extractPreview, registerPreviewAdapter, runPreviewPipeline } from "./preview-pipeline.ts";

test("a picture becomes the cover of an asset that has none", async () => {
  const db = openTestLibrary();
  const coversDir = createTestFolder();
  addAsset(db, { id: "new" });
  addAsset(db, { id: "old", cover: "own.png" });
  const filePath = putFile(`${createTestFolder()}/PHOTO.PNG`, png());
  for (const modelId of ["new", "old"]) {
    // Both runs store a picture, but own.png isn't a name the pipeline gives, so that row keeps
    // its cover and version.
    expect(await runPreviewPipeline({ filePath, coversDir, modelId, db })).toBe(`${modelId}_preview.webp`);
    expect(existsSync(`${coversDir}/${modelId}_preview.webp`)).toBe(true);
  }
  expect(db.prepare("SELECT cover, version FROM models ORDER BY id").raw().all()).toEqual([
    ["new_preview.webp", 2],
    ["own.png", 1],
  ]);
});

test("a cover that was made here only gives way to a picture of the main file, and one of an asset that is gone to none", async () => {
  const db = openTestLibrary();
  const coversDir = createTestFolder();
  const folder = createTestFolder();
  const photo = putFile(`${folder}/photo.png`, png());
  const vase = putFile(`${folder}/vase.stl`, binaryStl());
  addAsset(db, { id: "a" });
  const run = (filePath: string, isMainFile: boolean) =>
    runPreviewPipeline({ filePath, coversDir, modelId: "a", db, isMainFile: () => isMainFile });
  const listCovers = () => [db.prepare("SELECT cover FROM models").pluck().get(), ...readdirSync(coversDir)];

  // While the asset has no cover, isMainFile isn't asked, so a lesser file may give the first one.
  expect(await run(photo, false)).toBe("a_preview.webp");
  putFile(`${coversDir}/a_hover.webp`, "the clip of a video");
  expect(await run(vase, false)).toBeNull();
  expect(listCovers()).toEqual(["a_preview.webp", "a_hover.webp", "a_preview.webp"]);
  // An STL file only has an adapter where something can draw, and its picture stays a PNG. The new
  // name makes both the former cover and the clip outdated.
  expect(await run(vase, true)).toBe("a_preview.png");
  expect(listCovers()).toEqual(["a_preview.png", "a_preview.png"]);

  // With the old cover out of the way, the empty folder below proves that the unfinished file is
  // removed too.
  rmSync(`${coversDir}/a_preview.png`);
  db.exec("DELETE FROM models");
  expect(await run(photo, true)).toBeNull();
  expect(readdirSync(coversDir)).toEqual([]);
});

test("an image that can't be scaled is kept as it is, and what is no image gives no cover", async () => {
  const coversDir = createTestFolder();
  // Forty bytes hold the signature, enough for the image adapter's check, but no whole picture for
  // sharp, which is asked before it.
  const cutOff = png().subarray(0, 40);
  const filePath = putFile(`${createTestFolder()}/a.png`, cutOff);
  expect(await runPreviewPipeline({ filePath, coversDir, modelId: "a" })).toBe("a_preview.png");
  expect(readFileSync(`${coversDir}/a_preview.png`)).toEqual(cutOff);

  // The first is refused by its name, the second has no adapter, and the third fails on its bytes:
  // eight, where the check needs twelve.
  for (const name of ["._a.png", "a.txt", "b.png"]) {
    const file = putFile(`${createTestFolder()}/${name}`, name === "b.png" ? "no image" : png());
    expect(await runPreviewPipeline({ filePath: file, coversDir, modelId: "b" })).toBeNull();
  }
});

test("the adapter that was registered last is asked first, and the next one when it finds nothing", async () => {
  const canHandle = (name: string) => name.endsWith(".sample");
  registerPreviewAdapter({ name: "older", canHandle, extract: () => Buffer.from("older") });
  // Empty bytes and a rejection both count as finding nothing, so the older adapter answers twice.
  const answers = [() => Buffer.from("newer"), () => Buffer.alloc(0), () => Promise.reject(new Error("no tool"))];
  const extract = vi.fn();
  registerPreviewAdapter({ name: "newer", canHandle, extract });
  const found: string[] = [];
  for (const answer of answers) {
    extract.mockImplementation(answer);
    found.push(String(await extractPreview("/files/A.SAMPLE")));
  }
  expect(found).toEqual(["newer", "older", "older"]);
  expect(() => registerPreviewAdapter({ name: "x" } as never)).toThrow("requires canHandle() and extract()");
});
