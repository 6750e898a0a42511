import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { registerModelSelectionRoutes } from "./model-selections.ts";

async function startSelections() {
  const library = openAssetLibrary();
  for (const id of ["a", "b", "c"]) addAsset(library.db, { id });
  addAsset(library.db, { id: "trashed", deleted: true });
  return serveToCaller((app) => registerModelSelectionRoutes(app, library));
}

test("an export learns which of its assets exist, in its own order", async () => {
  const ask = await startSelections();
  const ids = ["c", " a ", "a", "", null, "trashed", "gone"];
  const { body } = await ask("POST /api/models/export-resolve", { ids });
  expect(body).toMatchObject({ requested: 4, resolved: 2, missingIds: ["trashed", "gone"] });
  expect(body.models).toMatchObject([{ id: "c" }, { id: "a", mimeType: null }]);
});

test("an export of more than 50,000 assets is refused", async () => {
  const ask = await startSelections();
  const resolve = (count: number) =>
    ask("POST /api/models/export-resolve", { ids: Array.from({ length: count }, (_, index) => `id-${index}`) });
  expect((await resolve(50_000)).body).toMatchObject({ requested: 50_000, resolved: 0 });
  expect(await resolve(50_001)).toMatchObject({
    status: 413,
    body: {
      error: "Export asset count 50001 exceeds the supported limit 50000.",
      code: "EXPORT_LIMIT_EXCEEDED",
      actual: 50_001,
      maximum: 50_000,
    },
  });
});

test("of a long history only the first 200 assets are counted", async () => {
  const ask = await startSelections();
  const old = Array.from({ length: 198 }, (_, index) => `gone-${index}`);
  const count = async (ids?: string[]) => (await ask("POST /api/models/history-count", { ids })).body;
  expect(await count([...old, "a", "a", "b"])).toEqual({ count: 1 });
  expect(await count(["a", "b", "trashed"])).toEqual({ count: 2 });
  expect(await count()).toEqual({ count: 0 });
});
