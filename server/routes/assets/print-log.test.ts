import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { registerPrintLogRoutes } from "./print-log.ts";

async function startPrintLog() {
  const library = openAssetLibrary();
  return { ...library, ask: await serveToCaller((app) => registerPrintLogRoutes(app, library)) };
}

test("prints are logged with the newest first, and counted anew when one is removed", async () => {
  const { db, ask, getModelById } = await startPrintLog();
  addAsset(db, { id: "a", printCount: 3 });
  const print = (body: object) => ask("POST /api/models/a/print", body);
  await print({ material: "PLA", grams: "12.5", note: "first", file: "a.stl" });
  const { body } = await print({ grams: "abc" });
  expect(body).toMatchObject({
    printCount: 5,
    lastPrintedAt: body.history[0].date,
    history: [
      { material: "", grams: null, note: "", file: "" },
      { material: "PLA", grams: 12.5, note: "first", file: "a.stl" },
    ],
  });
  const remove = async (id: string) => (await ask(`DELETE /api/models/a/print/${id}`)).body;
  expect(await remove("unknown")).toEqual({ success: true, printCount: 2 });
  expect(await remove(body.history[0].id)).toEqual({ success: true, printCount: 1 });
  expect(getModelById("a")).toMatchObject({ lastPrintedAt: body.history[1].date, version: 1 });
  expect(await remove(body.history[1].id)).toEqual({ success: true, printCount: 0 });
  expect(getModelById("a")!.lastPrintedAt).toBeNull();
});

test("what lies in the trash isn't printed", async () => {
  const { db, ask } = await startPrintLog();
  addAsset(db, { id: "a", deleted: true });
  for (const request of ["POST /api/models/a/print", "DELETE /api/models/a/print/1"]) {
    expect(await ask(request)).toMatchObject({ status: 404, body: { error: "Not found" } });
  }
});
