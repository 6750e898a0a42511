import { once } from "node:events";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { asciiStl, binaryStl } from "../../testing/samples.ts";
import { analyzeAndStore, firstAnswer, recognizeAsset } from "./asset-analyzer.ts";

const folder = createTestFolder();

/** Analyzes a file for an asset that has old measures, and reads what its row holds then. */
async function store(name: string, content: string | Uint8Array, { assetType = "3d_model", source = "local" } = {}) {
  const db = openTestLibrary();
  db.prepare(`
    INSERT INTO models (id, name, version, triangles, properties_json, assetType, source)
    VALUES ('m', 'Cube', 3, 99, '{"title":"Lamp"}', ?, ?)
  `).run(assetType, source);
  const filePath = putFile(join(folder, name), content);
  const result = await analyzeAndStore({ filePath, mimeType: "model/stl", assetType: "3d_model", db, modelId: "m" });
  const row = db.prepare("SELECT * FROM models").get() as Record<string, string | number | null>;
  const parsed = (column: string) => JSON.parse(String(row[column]));
  return { result, row, parsed };
}

test("a binary STL fills its asset's measures", async () => {
  const { result, row, parsed } = await store("a.stl", binaryStl());
  expect(parsed("properties_json")).toEqual(result);
  expect(row).toMatchObject({ mime_type: "model/stl", version: 4, triangles: 4, volumeCm3: 0.167 });
  expect(parsed("dimensions")).toEqual({ x: 10, y: 10, z: 10 });
  expect(parsed("health")).toEqual({ status: "ok", issues: [], checkedAt: expect.stringMatching(/^\d{4}-.*Z$/) });
});

test("a product keeps its record when one of its files is analyzed", async () => {
  for (const product of [{ assetType: "product" }, { source: "productpack" }]) {
    const { row } = await store("lamp.stl", binaryStl(), product);
    expect(row).toMatchObject({ properties_json: '{"title":"Lamp"}', triangles: 4 });
  }
});

test("files that aren't measured leave the measures alone", async () => {
  const text = await store("text.stl", asciiStl());
  expect(text.row).toMatchObject({ version: 4, triangles: 99 });
  const broken = await store("broken.stl", "solid");
  expect(broken.row).toMatchObject({ properties_json: "null", triangles: 99 });
});

test("a file that can't be read leaves the analyses beside and after it alone", async () => {
  const sound = { filePath: putFile(join(folder, "sound.stl"), binaryStl()), assetType: "3d_model" };
  const gone = { ...sound, filePath: join(folder, "gone.stl") };
  for (let round = 0; round < 3; round++) {
    const results = await Promise.all([sound, gone, sound].map((file) => analyzeAndStore(file)));
    expect(results).toMatchObject([{ triangles: 4 }, { error: "analysis_failed" }, { triangles: 4 }]);
  }
});

test("a vanished file is a failure that is kept, and a verdict that none could be reached", async () => {
  const file = { filePath: join(folder, "gone.stl"), assetType: "3d_model" };
  expect(await analyzeAndStore({ ...file, db: openTestLibrary() })).toEqual({ error: "analysis_failed" });
  expect(await recognizeAsset(file)).toMatchObject({ status: "unavailable", fallbackReason: "worker_unavailable" });
});

const run = (code: string) => () => new Worker(code, { eval: true });

test("a thread that takes too long is ended", async () => {
  let worker: Worker | undefined;
  const answer = await firstAnswer(() => {
    worker = run("for (;;);")();
    return worker;
  }, 100);
  expect(answer).toEqual({ ok: false, error: "analysis_timeout" });
  await once(worker!, "exit");
});

const failures: [what: string, start: () => Worker, error: string][] = [
  ["can't be started", () => new Worker("relative/path"), "worker_spawn_failed"],
  ["stops with a code", run("process.exit(3)"), "worker_exit_3"],
  ["throws", run("throw new Error('out of luck')"), "out of luck"],
  ["ends without a word", run(""), "worker_exit_0"],
];
for (const [what, start, error] of failures) {
  test(`a thread that ${what} gives an answer`, async () => {
    expect(await firstAnswer(start)).toEqual({ ok: false, error });
  });
}
