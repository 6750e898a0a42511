import { readdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test, vi } from "vitest";
import type { LocalFileImportResult } from "../../common/desktop-records.ts";
import { readActor } from "../../server/access/request-boundary.ts";
import { createFolderImportJobs } from "../../server/imports/folder/folder-import-jobs.ts";
import { createImportRunStore } from "../../server/imports/import-run-store.ts";
import { registerModelRoutes } from "../../server/routes/assets/models.ts";
import { registerImportJobRoutes } from "../../server/routes/imports/import-jobs.ts";
import { registerScanAndImportRoute } from "../../server/routes/imports/scan-and-import.ts";
import { registerScanPreviewRoute } from "../../server/routes/imports/scan-preview.ts";
import { openAssetLibrary } from "../../testing/asset-library.ts";
import { openTestDesktop } from "../../testing/desktop.ts";
import { createTestFolder, putOldFile } from "../../testing/folders.ts";
import { binaryStl } from "../../testing/samples.ts";
import { serveRoutes } from "../../testing/served-app.ts";
import { createLocalApi, type LocalApi } from "./local-api.ts";
import { setupLocalFileImportIPC } from "./local-file-import.ts";

/** The desktop with a real server behind it. `before` runs before each request, and can hold it up. */
async function openImporter(before: (path: string) => unknown = () => {}) {
  const library = openAssetLibrary();
  const services = {
    ...library,
    importRunStore: createImportRunStore(library.db),
    folderImportJobs: createFolderImportJobs(),
  };
  const address = await serveRoutes((app) => {
    app.use(readActor);
    registerScanPreviewRoute(app, services);
    registerImportJobRoutes(app, services);
    registerScanAndImportRoute(app, services);
    registerModelRoutes(app, services);
  });
  const { localApiJson } = createLocalApi({ port: Number(new URL(address).port), writeToken: "" });
  const asked: string[] = [];
  const desk = await openTestDesktop({
    localApiJson: async <Answer>(...request: Parameters<LocalApi["localApiJson"]>) => {
      await before(request[1]);
      asked.push(request[1]);
      return localApiJson<Answer>(...request);
    },
  });
  setupLocalFileImportIPC(desk.context);
  const source = createTestFolder();
  const assets = () => library.db.prepare("SELECT name, tags FROM models").all();
  const findEditors = () =>
    library.db
      .prepare("SELECT DISTINCT actor FROM audit_log WHERE resourceId IS NOT NULL AND action <> 'CREATE'")
      .pluck()
      .all();
  return { ...desk, asked, assets, findEditors, choose, prepare };

  function choose(name: string, content: string | Uint8Array = binaryStl()) {
    const path = putOldFile(join(source, name), content);
    return { path, name: basename(name), size: statSync(path).size };
  }

  async function prepare(files: object[], options: object = {}) {
    const payload = { files, operationId: "operation-1", ...options };
    return (await desk.call("prepare-local-file-import", payload)) as {
      ticketId: string;
      preflight: { counts: object };
    };
  }
}

test("a glTF model brings its meshes along when its files become one asset", async () => {
  const { choose, prepare } = await openImporter();
  const files = [choose("box.gltf", "{}"), choose("box.bin", "meshes")];
  expect((await prepare(files)).preflight).toMatchObject({ totals: { create: 1, files: 2 } });
  const refusal = { code: "IMPORT_FORMAT_UNSUPPORTED" };
  await expect(prepare(files, { mode: "separate", operationId: "operation-2" })).rejects.toMatchObject(refusal);
  await expect(prepare(files.slice(1), { operationId: "operation-3" })).rejects.toMatchObject(refusal);
});

test("dropped files become one asset with the user's name and tags, and their copies go", async () => {
  const { call, choose, prepare, record, temp, assets, findEditors } = await openImporter();
  const files = [choose("a/Part.stl"), choose("b/part.STL"), choose("b/read me.txt", "read")];
  const { ticketId, preflight } = await prepare(files, { name: " Lamp 1/2 ", tags: ["red", " "] });
  expect(preflight).toMatchObject({ totals: { create: 1, files: 3 }, items: [{ displayName: "Lamp 1 2" }] });
  const [staging] = readdirSync(temp);
  expect(readdirSync(join(temp, staging!, "Imported files", "Lamp 1_2")).sort()).toEqual([
    "Part.stl",
    "part (2).STL",
    "read me.txt",
  ]);
  const progress = record.sent.map(({ data }) => data as { phase: string; percent: number });
  expect(progress.at(-2)).toMatchObject({ operationId: "operation-1", phase: "copying", percent: 99, totalFiles: 3 });
  expect(progress.at(-1)).toMatchObject({ phase: "ready", percent: 100, files: 3 });

  const used = call("execute-local-file-import", ticketId);
  await expect(call("execute-local-file-import", ticketId)).rejects.toThrow("Import is already running.");
  expect(await used).toMatchObject({ ok: 1, failed: 0, cancelled: false, importedIds: [expect.any(String)] });
  expect(assets()).toEqual([{ name: "Lamp 1/2", tags: '["red"]' }]);
  expect(findEditors()).toEqual(["import-dialog"]); // an import can't be undone once the user has edited its assets
  expect(readdirSync(temp)).toEqual([]);
});

test("files that are imported apart become an asset each and join the collection of imported files", async () => {
  const { call, choose, prepare, assets } = await openImporter();
  const { ticketId } = await prepare([choose("lamp.stl"), choose("vase.stl", binaryStl([]))], {
    mode: "separate",
    name: "Both",
  });
  const { importedIds } = (await call("execute-local-file-import", ticketId)) as LocalFileImportResult;
  expect(assets()).toMatchObject([{ name: "lamp" }, { name: "vase" }]);
  const again = await prepare([choose("lamp.stl")], { mode: "separate" });
  const reused = { importedIds: [], reusedIds: [importedIds[0]] };
  expect(await call("execute-local-file-import", again.ticketId)).toMatchObject(reused);
});

test("an import can be cancelled at any moment, and no copy outlives it", async () => {
  let onRequest: (path: string) => unknown = () => {};
  const { call, choose, prepare, asked, temp } = await openImporter((path) => onRequest(path));
  const cancelled = { ok: true };
  const files = [choose("lamp.stl")];

  onRequest = () => expect(call("cancel-local-file-import", "operation-1")).resolves.toMatchObject(cancelled);
  await expect(prepare(files)).rejects.toThrow("Import preparation was cancelled.");
  expect(readdirSync(temp)).toEqual([]);

  onRequest = () => {};
  const unused = await prepare(files);
  expect(await call("cancel-local-file-import", unused.ticketId)).toEqual(cancelled);
  expect(readdirSync(temp)).toEqual([]);
  await expect(call("execute-local-file-import", unused.ticketId)).rejects.toThrow("Select the files again.");

  const { ticketId } = await prepare(files);
  asked.length = 0;
  onRequest = async (path) => {
    if (path !== "/api/scan-and-import") return;
    expect(await call("cancel-local-file-import", ticketId)).toEqual(cancelled);
    expect(readdirSync(temp)).toHaveLength(1); // the server is about to read it
  };
  await call("execute-local-file-import", ticketId);
  expect(asked.slice(0, 2)).toEqual(["/api/scan-and-import", expect.stringMatching(/^\/api\/jobs\/.+\/cancel$/)]);
  expect(readdirSync(temp)).toEqual([]);
});

test("a ticket that nobody uses is gone after a quarter of an hour", async () => {
  const { call, choose, prepare, temp } = await openImporter();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  try {
    const { ticketId } = await prepare([choose("lamp.stl")]);
    await vi.advanceTimersByTimeAsync(15 * 60_000 + 1);
    await expect(call("execute-local-file-import", ticketId)).rejects.toThrow("Select the source again.");
    await vi.advanceTimersByTimeAsync(1000);
  } finally {
    vi.useRealTimers();
  }
  await vi.waitFor(() => expect(readdirSync(temp)).toEqual([]));
});

test("files that can't be imported are refused before anything is copied", async () => {
  const { choose, prepare, temp, record } = await openImporter();
  const lamp = choose("lamp.stl");
  const refusals: [files: object[], message: string][] = [
    [[], "Select between 1 and 10,000 files."],
    [[lamp, { ...lamp, path: "" }], "A selected file is no longer available."],
    [[lamp, { ...lamp, size: 1 }], "A selected file changed before import."],
    [[lamp, { ...lamp, path: temp }], "Only regular files"],
    [[lamp, choose("setup.EXE", "MZ")], "must use its dedicated import flow or is not allowed."],
    [[lamp, choose("notes.zzz", "?")], ".zzz is not supported yet."],
  ];
  for (const [files, message] of refusals) await expect(prepare(files)).rejects.toThrow(message);
  await expect(prepare([lamp], { operationId: "../../x" })).rejects.toThrow("Invalid local import operation.");
  expect(readdirSync(temp)).toEqual([]);
  expect(record.sent).toEqual([]);
});
