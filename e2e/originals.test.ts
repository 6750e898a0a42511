import { readdirSync, readFileSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { zip } from "../testing/samples.ts";
import { startPlivora } from "./plivora.ts";

/** Every file below a folder with its content and the time of its last change. */
function readAll(folder: string) {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files
    .map(({ parentPath, name }) => join(parentPath, name))
    .sort()
    .map((path) => [path, readFileSync(path, "base64"), statSync(path).mtimeMs]);
}

test("what the user has imported stays as it was, whatever happens to the library", async () => {
  const [models, elsewhere, dataFolder] = [createTestFolder(), createTestFolder(), createTestFolder()];
  const originals = {
    "Ring.stl": "solid ring",
    "Kit/a.stl": "solid a",
    "Kit/notes.txt": "notes",
    "pack.zip": zip({ "b.stl": "b" }),
  };
  for (const [name, content] of Object.entries(originals)) putFile(join(models, name), content);
  const before = readAll(models);
  let plivora = await startPlivora({ dataFolder });
  const ask = async (path: string, body?: object) => {
    const method = body ? "POST" : "GET";
    const headers = { "Content-Type": "application/json" };
    return (await fetch(plivora.address + path, { method, headers, body: body && JSON.stringify(body) })).json();
  };
  const importModels = async (storageMode: string) => {
    const { planId } = await ask("/api/scan-and-import", {
      folderPath: models,
      storageMode,
      groupingStrategy: "file_per_asset",
    });
    await expect.poll(() => ask(`/api/import-runs/${planId}`)).toMatchObject({ status: "completed" });
    return planId;
  };
  const listIds = async () => (await ask("/api/models")).models.map(({ id }: { id: string }) => id);
  const purgeAll = async () => {
    const ids = await listIds();
    await ask("/api/batch", { action: "delete", ids });
    expect(await ask("/api/batch", { action: "purge", ids })).toEqual({ success: true, count: ids.length });
    expect(readAll(models)).toEqual(before);
  };

  const runId = await importModels("copy");
  for (const downloadsDir of [models, dirname(models)]) {
    expect(await ask("/api/settings", { downloadsDir })).toMatchObject({ code: "STORAGE_FOLDER_UNSUITABLE" });
  }
  expect(readAll(models)).toEqual(before);
  const { undone } = await ask(`/api/import-runs/${runId}/undo`, { confirm: true });
  expect(undone).toHaveLength(before.length);
  expect(await ask("/api/batch", { action: "purge", ids: undone })).toMatchObject({ count: before.length });
  expect(readAll(models)).toEqual(before);

  await importModels("copy");
  expect(await ask("/api/settings", { downloadsDir: join(elsewhere, "files") })).toMatchObject({ ok: true });
  await plivora.stop();
  plivora = await startPlivora({ dataFolder }); // its files haven't moved along: nothing else may go in their place
  await purgeAll();
  await importModels("index");
  await purgeAll();
  await plivora.stop();
});
