import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { changeByte, forgeSize, packProduct, renameEntry } from "../../../testing/product-package.ts";
import { binaryStl, png, zip } from "../../../testing/samples.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { readAssetDetail } from "../../assets/asset-detail.ts";
import { createImportRunStore } from "../../imports/import-run-store.ts";
import { createMixedImportPlan, mixedImportSourceRef } from "../../imports/mixed/mixed-import-adapter.ts";
import { registerProductImportRoutes } from "./product-import.ts";

const PHOTO = "assets/images/photo.png";
const MIB = 1024 * 1024;
const FORMAT = { schema: "com.plivora.productpack", version: "1.0.0" };
const KEEP_BOTH = { duplicateDecisions: { "productpack:package": "keep_both" } };

const lampFiles = { "assets/.DS_Store": "", [PHOTO]: png(), "assets/a/b.stl": binaryStl(), "assets/b.stl": "other" };
const lampRecord = {
  ...FORMAT,
  title: "Lamp",
  sku: "L-1",
  tags: ["Light"],
  media: [
    { path: "assets\\images\\photo.png", name: "Front.PNG", role: "hero", assetId: "old", usageRights: "mine" },
    { path: "https://shop.example/far.png" },
  ],
};
const lamp = packProduct({ files: lampFiles, product: lampRecord });

/** An empty library. Each way in has a preflight, `look`, and an import, `send`; both answer status and body. */
async function startImports() {
  const library = openAssetLibrary();
  const { db, DATA_DIR, DIRS } = library;
  const importRunStore = createImportRunStore(db);
  const address = await serveRoutes((app) => registerProductImportRoutes(app, { ...library, importRunStore }));

  async function ask(request: string, content: object = {}) {
    const [method, path] = request.split(" ") as [string, string];
    const isFile = Buffer.isBuffer(content);
    const headers = { "Content-Type": isFile ? "application/octet-stream" : "application/json" };
    const body = isFile ? new Uint8Array(content) : JSON.stringify(content);
    const response = await fetch(`${address}/api/product-pack/${path}`, { method, headers, body });
    return { status: response.status, headers: response.headers, body: JSON.parse(await response.text()) };
  }
  const inBody = (pack: Buffer) => ({ filename: "lamp.productpack", data: pack.toString("base64") });
  const upload = (pack: Buffer) => ask("POST upload?filename=lamp.productpack", pack);
  const ways = {
    upload: {
      look: upload,
      async send(pack: Buffer, options: object = {}) {
        const uploaded = await upload(pack);
        const { serverTicketId } = uploaded.body;
        return serverTicketId ? ask("POST import-ticket", { ...options, serverTicketId }) : uploaded;
      },
    },
    body: {
      look: (pack: Buffer) => ask("POST preflight", inBody(pack)),
      send: (pack: Buffer, options: object = {}) => ask("POST import", { ...options, ...inBody(pack) }),
    },
  };
  const names = () => db.prepare("SELECT name FROM models ORDER BY rowid").pluck().all();
  const listStaged = () => readdirSync(join(DATA_DIR, "import-staging/productpack"));
  const listFolders = () => readdirSync(DIRS.downloads).filter((name) => name !== ".unfinished");
  return { ...library, importRunStore, ask, ways, names, listStaged, listFolders };
}

for (const way of ["upload", "body"] as const) {
  test(`a package that comes as ${way} becomes a whole product`, async () => {
    const { db, DIRS, ways, importRunStore, events, previews, listStaged } = await startImports();
    expect((await ways[way].look(lamp)).body).toMatchObject({
      preflight: { status: "ready", items: [{ decision: "create", fileCount: 3 }] },
      duplicateComparison: null,
      package: { title: "Lamp", files: 3 },
      compatibility: { legacy: false },
    });
    const { status, headers, body } = await ways[way].send(lamp);
    expect(status).toBe(201);
    expect(headers.get("X-Plivora-Import-Receipt")).toBe("plivora.import-receipt.v1");
    expect(body).toMatchObject({
      success: true,
      filesCount: 3,
      counts: { images: 1, videos: 0, documents: 0, raw: 2 },
    });

    const asset = readAssetDetail(db, body.id)!;
    expect(body.model).toEqual(asset);
    expect(asset).toMatchObject({
      name: "Lamp",
      assetType: "product",
      source: "productpack",
      version: 4,
      tags: ["light"],
    });
    expect(asset.files.map(({ localName }) => localName)).toEqual(["Front.PNG", "b.stl", "b_2.stl"]);
    const read = (localName: string) => readFileSync(join(DIRS.downloads, asset.folder!, localName));
    expect([read("Front.PNG"), read("b.stl"), `${read("b_2.stl")}`]).toEqual([png(), binaryStl(), "other"]);
    expect(asset.properties).toMatchObject({
      sku: "L-1",
      packageId: asset.id,
      packageIdentity: expect.stringMatching(/^[0-9a-f]{64}$/),
      importedFrom: { filename: "lamp.productpack", originalTitle: "Lamp", compatibility: { version: "1.0.0" } },
      media: [
        { role: "main_image", localName: "Front.PNG", assetId: asset.id, originalAssetId: "old", usageRights: "mine" },
        { path: "assets/a/b.stl", role: "document" },
        { path: "assets/b.stl" },
        { path: "https://shop.example/far.png" },
      ],
    });
    const names = db.prepare("SELECT localName FROM model_files ORDER BY rowid").pluck().all();
    expect(names).toEqual(asset.files.map(({ localName }) => join(asset.folder!, localName!)));
    expect(previews).toMatchObject([{ filePath: join(DIRS.downloads, asset.folder!, "b.stl") }]);
    expect(events.map(([type]) => type)).toEqual(["asset.product.imported"]);
    expect(importRunStore.get(body.receipt.runId)).toMatchObject({
      status: "completed",
      items: [{ assetId: asset.id }],
    });
    if (way === "body") expect(listStaged()).toEqual([]);
  });
}

test("where a package doesn't say what its pictures are for, the first one is the main one, also behind a model", async () => {
  const { db, ways } = await startImports();
  const files = { "assets/a.stl": binaryStl(), "assets/mug - Copy.png": png(), "assets/text.png": png(2, 2) };
  const { body } = await ways.body.send(packProduct({ files }));
  const { media } = readAssetDetail(db, body.id)!.properties as { media: { role: string }[] };
  expect(media.map(({ role }) => role)).toEqual(["document", "main_image", "gallery_image"]);
});

test("a product that is there already is recognised, whichever way it comes", async () => {
  const { db, ways, names } = await startImports();
  const first = (await ways.upload.send(lamp)).body;
  expect((await ways.body.look(lamp)).body).toMatchObject({
    preflight: { status: "review", items: [{ reason: "matching_product_identity", existingAssetId: first.id }] },
    duplicateComparison: { matchType: "exact", matchedBy: [] },
  });
  expect((await ways.body.send(lamp)).body).toMatchObject({
    reused: true,
    existingId: first.id,
    filesCount: 3,
    receipt: { status: "completed", reused: 1 },
  });
  expect((await ways.body.send(lamp, KEEP_BOTH)).body.model.name).toBe("Lamp (2)");

  const cheaper = packProduct({ files: lampFiles, product: { ...lampRecord, title: "lamp", sku: " l-1 ", price: 5 } });
  expect((await ways.upload.look(cheaper)).body).toMatchObject({
    preflight: { items: [{ decision: "review", reason: "matching_product_changed", existingAssetId: first.id }] },
    duplicateComparison: { matchType: "candidate", matchedBy: ["sku"], differences: expect.any(Array) },
  });
  await ways.upload.send(cheaper);
  expect(names()).toEqual(["Lamp", "Lamp (2)", "lamp (3)"]);
  const reuse = { duplicateDecisions: { "productpack:package": "reuse_existing" } };
  expect((await ways.upload.send(cheaper, reuse)).body).toMatchObject({ reused: true });
  db.exec("UPDATE models SET deleted = 1");
  expect((await ways.body.send(lamp)).body).toMatchObject({ success: true, model: { name: "Lamp" } });
});

test("of packages without digests none is taken for another", async () => {
  const { ways, names } = await startImports();
  const product = { title: "Lamp" };
  for (const photo of ["red", "blue"]) {
    const pack = packProduct({ files: { [PHOTO]: photo }, product, manifest: {}, checksums: null });
    await ways.upload.send(pack);
    await ways.body.send(pack);
  }
  expect(names()).toEqual(["Lamp", "Lamp (2)", "Lamp (3)", "Lamp (4)"]);
});

const bomb = packProduct({ files: { [PHOTO]: Buffer.alloc(40 * MIB) } });
const damaged = changeByte(packProduct({ files: { [PHOTO]: "photo" } }), PHOTO);
const twins = renameEntry(packProduct({ files: { "assets/x": "", "assets/y": "" } }), "assets/y", "assets/x");
const refused: [what: string, pack: Buffer, code: string | { upload: string; body: string }][] = [
  ["a bomb", bomb, "PRODUCTPACK_COMPRESSION_RATIO_LIMIT"],
  ["a bomb that says it is small", forgeSize(bomb, PHOTO, 10), "PRODUCTPACK_COMPRESSION_RATIO_LIMIT"],
  ["a climbing name", packProduct({ files: { "assets/../../x": "" } }), "PRODUCTPACK_UNSAFE_PATH"],
  ["two files of one name", twins, "PRODUCTPACK_DUPLICATE_ENTRY"],
  ["a changed byte", damaged, "CHECKSUM_MISMATCH"],
  [
    "a file without a digest",
    packProduct({ files: { [PHOTO]: "" }, checksums: {} }),
    "PRODUCTPACK_CHECKSUMS_INCOMPLETE",
  ],
  ["no product", zip({ "manifest.json": "{}" }), "PRODUCTPACK_INVALID"],
  ["no archive", Buffer.from("none"), { upload: "PRODUCTPACK_INVALID", body: "PRODUCTPACK_IMPORT_FAILED" }],
];
for (const [what, pack, code] of refused) {
  test(`a package with ${what} is refused both ways and leaves nothing`, async () => {
    const { ways, importRunStore, names, listStaged, listFolders } = await startImports();
    const codes = typeof code === "string" ? { upload: code, body: code } : code;
    expect(await ways.upload.send(pack)).toMatchObject({ status: 400, body: { code: codes.upload } });
    const reason = code === "CHECKSUM_MISMATCH" ? "checksum_mismatch" : "productpack_invalid";
    expect(await ways.body.look(pack)).toMatchObject({
      status: 200,
      body: { code: codes.upload, preflight: { status: "blocked", items: [{ decision: "failed", reason }] } },
    });
    expect(importRunStore.list()).toEqual([]);
    const { status, body } = await ways.body.send(pack);
    expect([status, body.code]).toEqual([400, codes.body]);
    expect(importRunStore.get(body.receipt.runId)).toMatchObject({ status: "failed", items: [{ status: "failed" }] });
    expect([names(), listFolders(), listStaged()]).toEqual([[], [], []]);
  });
}

test("what the library has already needn't be whole", async () => {
  const { ways } = await startImports();
  await ways.body.send(packProduct({ files: { [PHOTO]: "photo" } }));
  expect((await ways.body.send(damaged)).body).toMatchObject({ reused: true });
  expect((await ways.body.look(damaged)).body.code).toBe("CHECKSUM_MISMATCH");
});

test("an uploaded package is imported once, within a quarter of an hour, and then is gone", async () => {
  const { ask, ways, listStaged } = await startImports();
  const uploadOne = async () => (await ways.upload.look(lamp)).body.serverTicketId;
  const expired = { status: 410, body: { code: "PRODUCTPACK_TICKET_EXPIRED" } };
  const serverTicketId = await uploadOne();
  const answers = await Promise.all([1, 2].map(() => ask("POST import-ticket", { serverTicketId })));
  expect(answers.map(({ status }) => status).sort()).toEqual([201, 410]);
  expect(await ask("POST import-ticket")).toMatchObject(expired);

  const unwanted = await uploadOne();
  expect((await ask(`DELETE upload/${unwanted}`)).body).toEqual({ ok: true });
  expect((await ask(`DELETE upload/${unwanted}`)).body).toEqual({ ok: false });
  expect(listStaged()).toEqual([]);

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const late = await uploadOne();
    vi.advanceTimersByTime(15 * 60_000);
    vi.useRealTimers();
    expect(await ask("POST import-ticket", { serverTicketId: late })).toMatchObject(expired);
    await vi.waitFor(() => expect(listStaged()).toEqual([]));
  } finally {
    vi.useRealTimers();
  }
});

test("requests that can't be meant are refused before anything is written", async () => {
  const { ask, importRunStore, listFolders } = await startImports();
  const data = lamp.toString("base64");
  const collection = { error: "Target collection not found.", code: "COLLECTION_NOT_FOUND" };
  const cases: [request: string, content: object, status: number, answer: object][] = [
    ["POST upload?filename=lamp.zip", lamp, 400, { code: "PRODUCTPACK_EXTENSION_REQUIRED" }],
    ["POST upload?filename=a.productpack&collectionId=gone", lamp, 400, collection],
    ["POST upload", Buffer.alloc(0), 411, { code: "CONTENT_LENGTH_REQUIRED" }],
    ["POST upload", { not: "a file" }, 400, { code: "PRODUCTPACK_UPLOAD_INCOMPLETE", detail: { receivedBytes: 0 } }],
    ["POST preflight", { collectionId: "gone" }, 400, collection],
    ["POST preflight", {}, 400, { error: "data is required." }],
    ["POST import", { data: "" }, 400, { error: "data is required." }],
    ["POST import", { data, collectionId: "gone" }, 400, collection],
    ["POST import", { data, retryOfRunId: "gone" }, 409, { error: "Retry parent import run is unavailable." }],
    ["POST import", { data, compositeRunId: "gone" }, 400, { error: "Invalid composite import context." }],
  ];
  for (const [request, content, status, answer] of cases) {
    expect(await ask(request, content), request).toMatchObject({ status, body: answer });
  }
  expect([importRunStore.list(), listFolders()]).toEqual([[], []]);
});

test("a package in a mixed import reports to it, and is cancelled with it", async () => {
  const { ways, importRunStore, names, listFolders } = await startImports();
  const items = [0, 1].map((sourceIndex) => ({
    kind: "productpack" as const,
    sourceIndex,
    itemIndex: 0,
    name: "Lamp",
  }));
  importRunStore.create(createMixedImportPlan({ planId: "mixed", items }));
  importRunStore.start("mixed");
  const source = (index: number) => ({
    compositeRunId: "mixed",
    compositeSourceRef: mixedImportSourceRef("productpack", index),
  });
  const { body } = await ways.upload.send(lamp, source(0));
  expect(importRunStore.get("mixed")!.items).toMatchObject([{ status: "imported", assetId: body.id }, {}]);

  importRunStore.requestCancel("mixed");
  expect((await ways.body.send(lamp, { ...KEEP_BOTH, ...source(1) })).body).toMatchObject({ code: "IMPORT_CANCELLED" });
  expect(importRunStore.list()).toHaveLength(1);
  expect([names(), listFolders().length]).toEqual([["Lamp"], 1]);
});
