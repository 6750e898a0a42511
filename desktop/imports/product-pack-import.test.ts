import { existsSync, readdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test, vi } from "vitest";
import type { PreparedProductPackImport } from "../../common/desktop-records.ts";
import { createImportRunStore } from "../../server/imports/import-run-store.ts";
import { registerProductImportRoutes } from "../../server/routes/products/product-import.ts";
import { openAssetLibrary } from "../../testing/asset-library.ts";
import { openTestDesktop } from "../../testing/desktop.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { putPackage } from "../../testing/product-package.ts";
import { serveRoutes } from "../../testing/served-app.ts";
import { createLocalApi } from "./local-api.ts";
import { setupProductPackImportIPC } from "./product-pack-import.ts";

/** The desktop with a real server behind it. */
async function openImporter() {
  const library = openAssetLibrary();
  const importRunStore = createImportRunStore(library.db);
  const address = await serveRoutes((app) => registerProductImportRoutes(app, { ...library, importRunStore }));
  const desk = await openTestDesktop(createLocalApi({ port: Number(new URL(address).port), writeToken: "" }));
  setupProductPackImportIPC(desk.context);
  const names = () => library.db.prepare("SELECT name FROM models").pluck().all();
  const staging = join(library.DATA_DIR, "import-staging/productpack");
  const listStaged = () => (existsSync(staging) ? readdirSync(staging) : []);
  return { ...desk, names, listStaged, prepare };

  function prepare(path: string, file: object = {}) {
    const chosen = { path, name: basename(path), size: statSync(path).size, ...file };
    const payload = { file: chosen, operationId: "operation-1" };
    return desk.call("prepare-productpack-import", payload) as Promise<PreparedProductPackImport>;
  }
}

test("a package that the user has chosen is looked at first, and imported once", async () => {
  const { call, prepare, names, listStaged, record } = await openImporter();
  const { ticketId, ...prepared } = await prepare(putPackage({ files: { "assets/a.txt": "text" } }));
  expect(prepared).toMatchObject({ preflight: { status: "ready" }, package: { title: "Lamp", files: 1 } });
  const told = { operationId: "operation-1", filename: "lamp.productpack", phase: "ready", percent: 100 };
  expect(record.sent.at(-1)).toMatchObject({ channel: "productpack-import-progress", data: told });
  expect(names()).toEqual([]);

  const imported = call("execute-productpack-import", ticketId);
  await expect(call("execute-productpack-import", ticketId)).rejects.toThrow("Import is already running.");
  expect(await imported).toMatchObject({ success: true, filesCount: 1 });
  await expect(call("execute-productpack-import", ticketId)).rejects.toThrow("Select the file again.");
  expect([names(), listStaged()]).toEqual([["Lamp"], []]);
});

test("the user can call a package off while it is on its way", async () => {
  const { call, prepare, page, names } = await openImporter();
  let answer: unknown;
  page.send = async () => {
    answer ??= await call("cancel-productpack-import", "operation-1");
  };
  await expect(prepare(putPackage())).rejects.toThrow("Import was cancelled.");
  expect([answer, names()]).toEqual([{ ok: true, phase: "uploading" }, []]);
});

test("a package that nobody imports doesn't stay with the server", async () => {
  const { call, prepare, listStaged, names } = await openImporter();
  const pack = putPackage();
  const { ticketId } = await prepare(pack);
  expect(listStaged()).toHaveLength(1);
  expect(await call("cancel-productpack-import", ticketId)).toEqual({ ok: true });
  await vi.waitFor(() => expect(listStaged()).toEqual([]));
  expect(await call("cancel-productpack-import", ticketId)).toEqual({ ok: false, code: "ticket_missing" });

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  try {
    await prepare(pack);
    await vi.advanceTimersByTimeAsync(15 * 60_000 + 1000);
  } finally {
    vi.useRealTimers();
  }
  await vi.waitFor(() => expect(listStaged()).toEqual([]));
  expect(names()).toEqual([]);
});

test("what can't be a package is refused before it is sent", async () => {
  const { prepare, record } = await openImporter();
  const pack = putPackage();
  const empty = putFile(join(createTestFolder(), "Empty.PRODUCTPACK"), "");
  const refusals: [path: string, file: object, message: string][] = [
    [pack, { name: "lamp.zip" }, "Choose a .productpack file."],
    [pack, { path: "" }, "Choose a .productpack file."],
    [pack, { size: 1 }, "The selected ProductPack changed before import."],
    [empty, {}, "ProductPack must be between 1 byte and 2 GB."],
  ];
  for (const [path, file, message] of refusals) await expect(prepare(path, file)).rejects.toThrow(message);
  expect(record.sent).toEqual([]);
});
