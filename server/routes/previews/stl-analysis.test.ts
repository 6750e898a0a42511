/*
 * Checks the routes that measure STL files, for one asset and for all at once. A single library is
 * filled with assets that are sound, textual, too short, missing, without STL or deleted, and the
 * answers are compared with what the library holds afterwards. The order matters: the run over all
 * assets comes last, after the single ones have stored their measures.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { asciiStl, binaryStl, tetrahedron } from "../../../testing/samples.ts";
import { registerStlAnalysisRoutes } from "./stl-analysis.ts";

const stl = (localName: string) => ({ name: localName, localName, downloaded: true });

test("the measures of an asset's first STL file are answered and kept", async () => {
  const library = openAssetLibrary();
  const ask = await serveToCaller((app) => registerStlAnalysisRoutes(app, library));
  const put = (name: string, content: string | Uint8Array) => putFile(join(library.DIRS.downloads, name), content);
  // Edges of 20 mm make 20³ / 6 ≈ 1333 mm³, the 1.33 cm³ expected below.
  put("box/A.STL", binaryStl(tetrahedron(20)));
  put("text.stl", asciiStl());
  put("short.stl", "solid");
  // The file's name is relative to the asset's folder, "box". The next asset has no folder and
  // reaches the same file by "box/A.STL".
  addAsset(library.db, { id: "boxed", folder: "box", files: [{ name: "a.3mf" }, stl("A.STL")] });
  addAsset(library.db, { id: "vase", files: [{ name: "vase.obj", localName: "vase.obj" }, stl("box/A.STL")] });
  addAsset(library.db, { id: "text", files: [stl("text.stl")] });
  addAsset(library.db, { id: "short", files: [stl("short.stl")] });
  addAsset(library.db, { id: "gone", files: [stl("gone.stl")] });
  addAsset(library.db, { id: "other", files: [{ name: "a.3mf", localName: "a.3mf" }] });
  addAsset(library.db, { id: "trashed", deleted: true, files: [stl("text.stl")] });

  const measured = { triangles: 4, dimensions: { x: 20, y: 20, z: 20 }, volumeCm3: 1.33, health: { status: "ok" } };
  expect((await ask("POST /api/models/analyze/boxed")).body).toMatchObject({ ok: true, valid: true, ...measured });
  expect(library.getModelById("boxed")).toMatchObject(measured);
  expect((await ask("POST /api/models/analyze/vase")).body).toMatchObject({ ok: true, ...measured });
  expect(library.getModelById("vase")).toMatchObject(measured); // though another file is its main one
  expect((await ask("POST /api/models/analyze/text")).body).toMatchObject({ ok: true, format: "ascii", triangles: 4 });
  // The text format is answered with its triangle count, but its measures aren't stored.
  expect(library.getModelById("text")).toMatchObject({ dimensions: null, triangles: null });
  expect((await ask("POST /api/models/analyze/gone")).body).toEqual({ ok: false, msg: "文件不存在" });
  expect((await ask("POST /api/models/analyze/other")).body).toEqual({ ok: false, msg: "无 STL 文件" });
  expect(await ask("POST /api/models/analyze/trashed")).toMatchObject({ status: 404, body: { error: "not found" } });

  const { body } = await ask("POST /api/models/analyze-all");
  // Four assets are reported, but `analyzed` counts two: neither the text file nor the short one
  // is included. The asset with a missing file, the one without STL and the deleted one don't
  // appear at all; the array must match in length, so an extra row would fail.
  expect(body).toMatchObject({
    ok: true,
    analyzed: 2,
    results: [
      { id: "boxed", name: "boxed", valid: true },
      { id: "vase", valid: true },
      { id: "text", format: "ascii" },
      { id: "short", valid: false, error: "文件过小" },
    ],
  });
});
