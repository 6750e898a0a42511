import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { describe, expect, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { openOutsideWorld } from "../../../testing/outside-world.ts";
import { png, zip } from "../../../testing/samples.ts";
import { fingerprintLocalBuffer } from "../../files/local-file-identity.ts";
import { createImportRunStore } from "../../imports/import-run-store.ts";
import { registerImportFromDownloadRoute } from "./import-from-download.ts";

const SITE = "https://models.example";

async function startBrowserImports() {
  const library = openAssetLibrary();
  const context = { ...library, importRunStore: createImportRunStore(library.db) };
  const ask = await serveToCaller((app) => registerImportFromDownloadRoute(app, context));
  return {
    ...context,
    take: (body: object) => ask("POST /api/import-from-download", body),
    save: (name: string, content: string | Buffer) => writeFileSync(join(library.DIRS.downloads, name), content),
    listAssets: () => library.db.prepare("SELECT name FROM models ORDER BY rowid").pluck().all(),
  };
}

/** Large enough that the samples of a fingerprint leave some bytes out; these differ in one of them. */
function lookalike(difference: number): Buffer {
  return Buffer.alloc(300_000).fill(difference, 100_000, 100_001);
}

test("a model is taken where it lies, with its source and the page's picture", async () => {
  const outside = await openOutsideWorld();
  const site = outside.host("models.example");
  site.get("/cover", (_req, res) => res.redirect("/real.png"));
  site.get("/real.png", (_req, res) => void res.type("png").send(png()));
  const { take, save, DIRS, getModelById, previews, importRunStore, events } = await startBrowserImports();
  save("cookie_cutter 龙.stl", "solid");
  const { status, headers, body } = await take({
    filename: "cookie_cutter 龙.stl",
    sourceUrl: `https://anna:word@models.example/designs/12/part.stl?key=secret#top`,
    pageTitle: "Dragon",
    coverUrl: `${SITE}/cover`,
  });
  expect(status).toBe(200);
  expect(headers.get("X-Plivora-Import-Receipt")).toBe("plivora.import-receipt.v1");
  expect(body).toMatchObject({
    success: true,
    name: "cookie_cutter 龙",
    reused: false,
    inboxStatus: "active",
    files: 1,
  });
  expect(importRunStore.get(body.receipt.runId)).toMatchObject({
    status: "completed",
    items: [{ status: "imported" }],
  });
  const asset = getModelById(body.id)!;
  expect(asset).toMatchObject({
    source: "browser-download",
    sourceUrl: `${SITE}/designs/12/part.stl`,
    assetType: "3d_model",
    files: [{ name: "cookie_cutter 龙.stl", localName: "cookie_cutter 龙.stl", size: 5 }],
  });
  expect(readFileSync(join(DIRS.covers, asset.cover!))).toEqual(png());
  expect(previews).toHaveLength(1);
  expect(events.map(([type]) => type)).toContain("model.created");
});

test("of an archive the models and one picture are copied out", async () => {
  const { take, save, DIRS, getModelById, previews, db } = await startBrowserImports();
  const archive = zip({
    "set/a.STL": "a",
    "set/cover.png": png(),
    "set/read me.txt": "x",
    "__MACOSX/set/._a.stl": "mac",
  });
  save("set.zip", archive);
  const { body } = await take({ filename: "set.zip" });
  expect(body).toMatchObject({ success: true, name: "set", files: 2 });
  const { files } = getModelById(body.id)!;
  const folder = `browser-${body.id}`;
  expect(files).toMatchObject([
    { name: "set/a.STL", localName: `${folder}/1.stl` },
    { name: "set/cover.png", localName: `${folder}/2.png` },
  ]);
  expect(readFileSync(join(DIRS.downloads, folder, "1.stl"), "utf8")).toBe("a");
  expect(previews.map(({ filePath }) => filePath)).toEqual([join(DIRS.downloads, folder, "1.stl")]);
  expect(db.prepare("SELECT count(*) FROM job_queue").pluck().get()).toBe(1);

  save("the same.zip", archive);
  expect((await take({ filename: "the same.zip" })).body).toMatchObject({ reused: true, id: body.id, files: 2 });
  save(join(folder, "1.stl"), "saved over by a slicer");
  expect((await take({ filename: "the same.zip" })).body).toMatchObject({ reused: false, files: 2 });
});

test("nothing comes twice, and no version of a model is taken for another", async () => {
  const { db, DIRS, take, save, listAssets } = await startBrowserImports();
  const folder = dirname(putFile(join(createTestFolder(), "v1.stl"), lookalike(1)));
  const fileHash = fingerprintLocalBuffer(lookalike(1));
  const files = [{ name: "v1.stl", localName: null }];
  addAsset(db, { id: "indexed", folder, storageMode: "index", fileHash, files }); // it goes with its disk
  save("v1.stl", lookalike(1));
  save("v1_1.stl", lookalike(1));
  save("v2.stl", lookalike(2));
  const answers = await Promise.all(["v1.stl", "v1.stl", "v1_1.stl", "v2.stl"].map((filename) => take({ filename })));
  expect(answers.filter(({ body }) => body.reused)).toHaveLength(2);
  expect(new Set(answers.map(({ body }) => body.id)).size).toBe(2);
  expect(listAssets()).toHaveLength(3);

  putFile(join(DIRS.downloads, "project", "v3.stl"), lookalike(3));
  const inProject = { name: "v3.stl", localName: "v3.stl", downloaded: true };
  addAsset(db, { id: "project", folder: "project", fileHash, files: [inProject] });
  save("v3.stl", lookalike(4)); // its name is the same, too
  expect((await take({ filename: "v3.stl" })).body.reused).toBe(false);
});

describe("a picture that is no cover", async () => {
  const outside = await openOutsideWorld();
  const site = outside.host("models.example");
  site.get("/page.png", (_req, res) => void res.send("<!doctype html><title>Not found</title>"));
  site.get("/large.png", (_req, res) => void res.send(Buffer.concat([png(), Buffer.alloc(9 * 1024 * 1024)])));
  site.get("/inside.png", (_req, res) => res.redirect("http://192.168.0.1/cover.png"));
  const addresses = [
    `${SITE}/page.png`,
    `${SITE}/large.png`,
    `${SITE}/inside.png`,
    "http://127.0.0.1/a.png",
    "no address",
  ];
  for (const coverUrl of addresses) {
    test(`is left out, and the model comes without: ${coverUrl}`, async () => {
      const { take, save, getModelById, DIRS } = await startBrowserImports();
      save("part.stl", "part");
      const { body } = await take({ filename: "part.stl", coverUrl });
      expect(body.success).toBe(true);
      expect(getModelById(body.id)!.cover).toBeNull();
      expect(readdirSync(DIRS.covers)).toEqual([]);
    });
  }

  test("holds the model up for ten seconds at most", async () => {
    site.get("/slow.png", (_req, res) => {
      const drip = setInterval(() => res.write("."), 100);
      res.on("close", () => clearInterval(drip));
    });
    const { take, save } = await startBrowserImports();
    save("part.stl", "part");
    vi.spyOn(AbortSignal, "timeout").mockImplementationOnce((ms) => stopAfter(ms / 50));
    expect((await take({ filename: "part.stl", coverUrl: `${SITE}/slow.png` })).body.success).toBe(true);
  });
});

function stopAfter(delayMs: number): AbortSignal {
  const controller = new AbortController();
  setTimeout(() => controller.abort(new Error("too slow")), delayMs);
  return controller.signal;
}

test("a page is remembered once, and told from others that only its query tells apart", async () => {
  const { take, db, listAssets } = await startBrowserImports();
  const keep = async (sourceUrl: string, pageTitle: string) =>
    (await take({ filename: "", sourceUrl, pageTitle })).body;
  const first = await keep(`${SITE}/designs/1`, "One");
  expect(first).toMatchObject({ success: true, files: 0, inboxStatus: "inbox", kind: "page-capture" });
  expect(await keep(`${SITE}/designs/1`, "One, renamed")).toMatchObject({ reused: true, id: first.id, files: 0 });
  expect((await keep(`${SITE}/designs/2`, "Two")).reused).toBe(false);
  expect((await keep(`${SITE}/item.htm?id=7`, "Seven")).reused).toBe(false);
  expect((await keep(`${SITE}/item.htm?id=8`, "Eight")).reused).toBe(false);
  expect((await keep(`${SITE}/item.htm?id=8&from=mail`, "Eight")).reused).toBe(true);
  expect((await keep(`${SITE}/access_token/abc`, "Mine")).reused).toBe(false);
  expect(listAssets()).toEqual(["One", "Two", "Seven", "Eight", "Mine"]);
  expect(db.prepare("SELECT sourceUrl FROM models WHERE name = 'Mine'").pluck().get()).toBe(`${SITE}/`);
});

test("what can't be imported leaves the library and the file as they were", async () => {
  const { take, save, DIRS, listAssets, importRunStore, db } = await startBrowserImports();
  expect(await take({})).toMatchObject({ status: 400, body: { error: "filename or sourceUrl required" } });
  for (const filename of ["..", "gone.stl", "../plivora.db"]) {
    const { status, body } = await take({ filename });
    expect([status, body.code, body.receipt.items[0].reason]).toEqual([
      404,
      "BROWSER_DOWNLOAD_FILE_MISSING",
      "download_file_missing",
    ]);
    expect(importRunStore.get(body.receipt.runId)!.status).toBe("failed");
  }
  save("pictures.zip", zip({ "a.png": png() }));
  save("good.zip", zip({ "a.stl": "a" }));
  db.exec("CREATE TRIGGER refuse BEFORE INSERT ON model_files BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  for (const filename of ["pictures.zip", "good.zip"]) {
    const { status, body } = await take({ filename });
    expect([status, body.code, body.error]).toEqual([
      500,
      "BROWSER_DOWNLOAD_IMPORT_FAILED",
      "Browser import could not be completed.",
    ]);
    expect(existsSync(join(DIRS.downloads, filename))).toBe(true);
  }
  expect(listAssets()).toEqual([]);
  expect(readdirSync(DIRS.downloads).filter((name) => name.startsWith("browser-"))).toEqual([]);
});
