import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { openOutsideWorld } from "../../../testing/outside-world.ts";
import { openPluginProgram, type PluginProgramContext } from "../../../testing/plugin-program.ts";
import { listFileRows } from "../../assets/files/file-rows.ts";
import { purgeAssets } from "../../assets/trash/asset-purge.ts";
import { addFileVersion } from "../../assets/versions/file-versions.ts";
import { undoAuditEntry } from "../../assistant/agent-undo.ts";
import { createImportRetryRegistry } from "../../imports/import-retry-registry.ts";
import { createImportRunStore, type ImportRunStore } from "../../imports/import-run-store.ts";
import { registerImportRunRoutes } from "./import-runs.ts";
import { registerRemoteAssetRoutes } from "./remote-asset.ts";

const REMOTE = "POST /api/assets/remote";
const PAGE = "https://models.example/dragon";
const PNG = Buffer.from("\x89PNG\r\n\x1a\n and the picture", "latin1");

const outside = await openOutsideWorld();
const site = outside.host("models.example");
site.get("/files/:name", (req, res) => void res.send(`file ${req.params.name}`));
site.get("/page/:name", (_req, res) => void res.send("<html>Not found</html>"));
site.get("/picture/:name", (_req, res) => void res.type("png").send(PNG));
site.get("/manual", (_req, res) => void res.send("some producer's mark\n%PDF-1.7"));
site.get("/empty", (_req, res) => void res.end());
site.get("/moved", (_req, res) => res.redirect("https://elsewhere.example/a.stl"));

async function startPlugin(id = "fetcher") {
  let importRunStore!: ImportRunStore;
  const register = (app: Parameters<typeof registerRemoteAssetRoutes>[0], ctx: PluginProgramContext) => {
    importRunStore = createImportRunStore(ctx.db);
    const context = { ...ctx, importRunStore, importRetryRegistry: createImportRetryRegistry() };
    registerImportRunRoutes(app, context);
    registerRemoteAssetRoutes(app, context);
  };
  const program = await openPluginProgram(register);
  const askAsPlugin = await program.runPlugin({
    id,
    permissions: ["models:read", "models:write", "files:write", "network:fetch"],
    networkAccess: { allowedDomains: ["*.models.example"] },
  });
  const listStored = () => readdirSync(program.DIRS.downloads).filter((name) => name !== ".unfinished");
  const readStored = (name: string) => readFileSync(join(program.DIRS.downloads, name), "utf8");
  return { ...program, importRunStore, askAsPlugin, listStored, readStored };
}

const file = (name: string, more: object = {}) => ({ url: `https://models.example/files/${name}`, name, ...more });
const importOf = (more: object = {}) => ({
  operation: "import",
  name: "Red Dragon",
  sourceUrl: PAGE,
  files: [file("dragon.stl")],
  ...more,
});
/** A file that lets the test act while it is on its way. */
const during = (path: string, act: () => void) => {
  site.get(path, (_req, res) => {
    act();
    res.send("late");
  });
  return { url: `https://models.example${path}`, name: "late.stl" };
};

test("a model of another site comes in whole, and once", async () => {
  const { db, DIRS, askAsPlugin, getModelById, readStored, listStored, events, previews } = await startPlugin();
  db.exec("INSERT INTO collections (id, name) VALUES ('c', 'Creatures'), ('d', 'dragons')");
  const request = importOf({
    modelId: "4711",
    tags: ["dragons", " ", "red"],
    coverUrl: "https://models.example/picture/cover.png?size=large",
    imageUrls: ["https://models.example/gone.png", "https://models.example/picture/1.WEBP"],
    files: [file("read me.txt"), file("龙.stl"), file("虎.stl"), file("COVER.png"), file("nul.stl")],
  });
  const [first, second] = await Promise.all([askAsPlugin(REMOTE, request), askAsPlugin(REMOTE, request)]);
  expect(first).toMatchObject({
    status: 201,
    body: { success: true, contractVersion: "plivora.asset-remote.v1", operation: "import", filesCount: 5, errors: [] },
  });
  const { id } = first.body.model;
  expect(second).toMatchObject({ status: 200, body: { duplicate: true, existingId: id, receipt: { reused: 1 } } });
  expect(db.prepare("SELECT count(*) FROM models").pluck().get()).toBe(1);

  const folder = "fetcher_4711_Red_Dragon";
  const asset = getModelById(id)!;
  expect(asset).toMatchObject({
    name: "Red Dragon",
    folder,
    cover: "cover.png",
    images: ["image_1.webp"],
    tags: ["dragons", "red"],
    source: "fetcher",
    sourceUrl: PAGE,
    modelId: "4711",
    collectionId: "d",
    assetType: "3d_model",
  });
  const names = ["read_me.txt", "_.stl", "_-2.stl", "COVER-2.png", "_nul.stl"];
  expect(asset.files.map(({ localName }) => localName)).toEqual(names);
  expect(listStored()).toEqual([folder]);
  expect(readStored(`${folder}/_-2.stl`)).toBe("file 虎.stl");
  expect(readdirSync(join(DIRS.downloads, folder))).toHaveLength(7);
  expect(db.prepare("SELECT localName FROM model_files").pluck().all()).toContain(join(folder, "_.stl"));
  expect(previews.map(({ filePath }) => filePath)).toEqual([join(DIRS.downloads, folder, "_.stl")]);
  expect(events.filter(([type]) => type === "model.created")).toHaveLength(1);
  expect(db.prepare("SELECT operation, status FROM plugin_asset_audit").get()).toEqual({
    operation: "IMPORT_REMOTE",
    status: "succeeded",
  });
});

test("a web page in the place of a cover doesn't keep the asset from getting one", async () => {
  const { askAsPlugin } = await startPlugin();
  const page = "https://models.example/page/a.png";
  const { body } = await askAsPlugin(REMOTE, importOf({ coverUrl: page, imageUrls: [page] }));
  expect(body.model).toMatchObject({ cover: null, images: [], files: [{ name: "dragon.stl" }] });
});

test("an import that fails or is cancelled leaves nothing behind, and can be retried", async () => {
  const { db, askAsPlugin, importRunStore, listStored } = await startPlugin();
  const gone = { url: "https://models.example/gone.stl" };
  const failed = await askAsPlugin(REMOTE, importOf({ files: [file("a.stl"), gone] }));
  expect(failed).toMatchObject({
    status: 502,
    body: { error: "HTTP 404", receipt: { failed: 1, items: [{ error: "Remote asset import failed." }] } },
  });
  const cancel = during("/cancel.stl", () => importRunStore.requestCancel(importRunStore.list({ limit: 1 })[0]!.runId));
  const cancelled = await askAsPlugin(REMOTE, importOf({ files: [cancel] }));
  expect(cancelled).toMatchObject({ status: 502, body: { error: "Import cancelled" } });
  expect(importRunStore.get(cancelled.body.receipt.runId)).toMatchObject({ status: "cancelled" });
  expect([listStored(), db.prepare("SELECT count(*) FROM models").pluck().get()]).toEqual([[], 0]);
  expect(
    db.prepare("SELECT error_message FROM plugin_asset_audit WHERE status = 'failed' ORDER BY rowid").pluck().all(),
  ).toEqual(["HTTP 404", "Import cancelled"]);
  const { runId } = failed.body.receipt;
  const retried = await askAsPlugin(`POST /api/import-runs/${runId}/retry`, { executionInput: importOf() });
  expect(retried.status).toBe(201);
});

test("a model whose asset is in the trash doesn't come in over its files", async () => {
  const { db, askAsPlugin, readStored } = await startPlugin();
  const { model } = (await askAsPlugin(REMOTE, importOf({ modelId: "1" }))).body;
  db.exec("UPDATE models SET deleted = 1");
  const again = await askAsPlugin(REMOTE, importOf({ modelId: "1", files: [file("new.stl", { name: "dragon.stl" })] }));
  expect(again).toMatchObject({ status: 502, body: { error: expect.stringContaining("already exists") } });
  expect(readStored(`${model.folder}/dragon.stl`)).toBe("file dragon.stl");
});

test("a model whose asset is gone for good comes in beside what others have saved in its folder", async () => {
  const { db, DIRS, deleteMetadata, askAsPlugin, readStored } = await startPlugin();
  const { model } = (await askAsPlugin(REMOTE, importOf({ modelId: "1" }))).body;
  putFile(join(DIRS.downloads, model.folder, "tower.3mf"), "tower");
  db.exec("UPDATE models SET deleted = 1");
  await purgeAssets({ db, DIRS, deleteMetadata }, [model.id]);
  const again = await askAsPlugin(REMOTE, importOf({ modelId: "1" }));
  expect(again).toMatchObject({ status: 201, body: { model: { folder: `${model.folder}_1` } } });
  expect(readStored(`${model.folder}/tower.3mf`)).toBe("tower");
});

test("nothing is loaded that the plug-in's manifest doesn't admit", async () => {
  const { ask, askAsPlugin } = await startPlugin();
  const before = outside.requests.length;
  const foreign = 'Remote asset host "notmodels.example" is not allowed by this plugin\'s manifest.';
  const refusals: [request: object, status: number, error: string][] = [
    [importOf({ operation: "steal" }), 400, "operation must be either import or attach."],
    [importOf({ files: [{ url: "http://models.example/a.stl" }] }), 400, "files[0].url must use HTTPS."],
    [importOf({ files: [file("a.stl"), { url: "https://notmodels.example/a" }] }), 403, foreign],
    [importOf({ coverUrl: "https://notmodels.example/a" }), 403, foreign],
    [{ operation: "attach", modelId: "gone", files: [file("a.stl")] }, 404, "Model not found."],
  ];
  for (const [request, status, error] of refusals) {
    expect(await askAsPlugin(REMOTE, request)).toMatchObject({ status, body: { error } });
  }
  const ownOnly = { status: 403, body: { error: "Plugins may only access remote assets through their own actor." } };
  expect(await ask("POST /api/plugin-assets/fetcher/import-remote", importOf())).toMatchObject(ownOnly);
  expect(await askAsPlugin("POST /api/plugin-assets/other/import-remote", importOf())).toMatchObject(ownOnly);
  expect(outside.requests).toHaveLength(before);

  const moved = importOf({ files: [{ url: "https://models.example/moved" }] });
  expect((await askAsPlugin(REMOTE, moved)).body.error).toMatch(/^Remote asset host "elsewhere.example"/);
  expect(outside.requests.at(-1)!.url).toBe("https://models.example/moved");
});

test("files come into an asset, and a newer state of one takes its place", async () => {
  const { db, DIRS, askAsPlugin, getModelById, readStored, listStored } = await startPlugin();
  addAsset(db, { id: "a", files: [] });
  const attach = (...files: object[]) =>
    askAsPlugin("POST /api/plugin-assets/fetcher/download-files", { modelId: "a", files });
  await attach(file("guide.txt", { id: "7" }));
  const { status, body } = await attach(
    { ...file("New guide.txt", { id: "7", role: "manual" }) },
    file("guide.txt"),
    file("prices.csv"),
    { url: "https://models.example/picture/1", name: "photo", kind: "image" },
    { url: "https://models.example/page/2", name: "page.png" },
    { url: "https://models.example/page/3", filename: "size-guide.pdf" },
    { url: "https://models.example/manual", filename: "manual.pdf" },
  );
  expect(status).toBe(200);
  expect(body.errors).toEqual([
    { name: "page.png", error: "Downloaded image is not a displayable image file" },
    { name: "size-guide.pdf", error: "Downloaded document is not a PDF file" },
  ]);
  const stored = ["guide.txt", "guide-2.txt", "prices.csv", "photo", "manual.pdf"];
  expect(listStored().sort()).toEqual(stored.toSorted());
  expect(readStored("guide.txt")).toBe("file New guide.txt");
  expect(getModelById("a")!.files).toMatchObject([
    { name: "New guide.txt", localName: "guide.txt", size: 18, mediaId: "7", role: "manual" },
    ...stored.slice(1).map((localName) => ({ localName })),
  ]);
  const rows = db.prepare("SELECT name, localName FROM model_files ORDER BY rowid").raw().all();
  expect(rows.slice(0, 2)).toEqual([
    ["New guide.txt", "guide.txt"],
    ["guide.txt", "guide-2.txt"],
  ]);
  expect(readFileSync(join(DIRS.metadata, "a.json"), "utf8")).toContain("prices.csv");
});

test("a newer state of a file leaves the version that the user has saved of it", async () => {
  const { askAsPlugin, readStored, ...library } = await startPlugin();
  addAsset(library.db, { id: "a", files: [] });
  const attach = (name: string) =>
    askAsPlugin(REMOTE, { operation: "attach", modelId: "a", files: [file(name, { id: "7" })] });
  await attach("first.txt");
  const [row] = listFileRows(library.db, "a");
  await addFileVersion(library, row!, { content: Buffer.from("mine") });
  for (const name of ["second.txt", "third.txt"]) await attach(name);
  const listed = library.getModelById("a")!.files.map(({ localName }) => readStored(localName!));
  expect(listed).toEqual(["mine", "file third.txt"]);
});

test("two assets without a folder keep their files apart, whoever is first", async () => {
  const { db, askAsPlugin, readStored, getModelById } = await startPlugin();
  const attach = (modelId: string) => {
    addAsset(db, { id: modelId, files: [] });
    const files = [{ url: `https://models.example/files/${modelId}`, name: "image.txt" }];
    return askAsPlugin(REMOTE, { operation: "attach", modelId, files });
  };
  await Promise.all(["a", "b", "c"].map(attach));
  for (const id of ["a", "b", "c"]) expect(readStored(getModelById(id)!.files[0]!.localName!)).toBe(`file ${id}`);
});

test("only a change of its files keeps new ones out of an asset", async () => {
  const { db, askAsPlugin, listStored } = await startPlugin();
  addAsset(db, { id: "a", files: [] });
  const attach = (one: object) => askAsPlugin(REMOTE, { operation: "attach", modelId: "a", files: [one] });
  const analysed = during("/analysed", () => db.exec("UPDATE models SET version = version + 1, cover = 'a.png'"));
  expect((await attach(analysed)).status).toBe(200);
  const trashed = during("/trashed", () => db.exec("UPDATE models SET deleted = 1"));
  expect(await attach(trashed)).toMatchObject({
    status: 502,
    body: { error: "The model changed during this download. Retry the missing files." },
  });
  expect(listStored()).toEqual(["late.stl"]);
});

test("to undo an attachment never takes back what the user has edited during the download", async () => {
  const program = await startPlugin();
  const { db, askAsPlugin, getModelById } = program;
  addAsset(db, { id: "a", name: "Old", files: [] });
  const renamed = during("/renamed", () => db.exec("UPDATE models SET name = 'New'"));
  await askAsPlugin(REMOTE, { operation: "attach", modelId: "a", files: [renamed] });
  const undo = () => undoAuditEntry(program, "1", { type: "user", id: "local" });
  expect(undo).toThrow("Update has no reversible fields.");
  expect(getModelById("a")).toMatchObject({ name: "New", files: [{ name: "late.stl" }] });
});

test("print profiles may be missing, are never empty, and aren't loaded twice", async () => {
  const { askAsPlugin } = await startPlugin("makerworld");
  const profile = { kind: "print_profile", source: "china" };
  const empty = { url: "https://models.example/empty", id: "2", ...profile };
  const plate = file("plate.3mf", { id: "1", ...profile });
  const { body } = await askAsPlugin(REMOTE, importOf({ files: [empty, plate] }));
  expect(body).toMatchObject({
    success: false,
    filesCount: 1,
    errors: [{ id: "2", code: "REMOTE_DOWNLOAD_FAILED" }],
  });
  const attach = { operation: "attach", modelId: body.model.id };
  const before = outside.requests.length;
  expect(await askAsPlugin(REMOTE, { ...attach, files: [plate] })).toMatchObject({
    status: 200,
    body: { success: true, files: [], reusedFiles: [{ name: "plate.3mf" }], receipt: { reused: 1 } },
  });
  expect(outside.requests).toHaveLength(before);
  expect(await askAsPlugin(REMOTE, { ...attach, files: [empty] })).toMatchObject({
    status: 502,
    body: { error: "The downloaded print profile is empty.", errors: [{}] },
  });
});
