/*
 * Runs the search, grab and key routes of four model sites against played hosts. The hosts are set
 * up once, and the id or the words of a request choose the answer, such as "refused" or "gone".
 * With openSites a test gets its own library with the keys stored through the route, and then
 * checks replies, files, tables and recorded requests. Tables of cases drive the searches, the
 * grabs and the failures. The recorded requests and the list of Thingiverse files are shared, so
 * tests empty or restore them.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { breakOff, openOutsideWorld } from "../../../testing/outside-world.ts";
import { binaryStl, png, zip } from "../../../testing/samples.ts";
import { purgeAssets } from "../../assets/trash/asset-purge.ts";
import { createSecretStore } from "../../core/secret-store.ts";
import { createImportRunStore } from "../../imports/import-run-store.ts";
import { registerPlatforms } from "./platforms.ts";

const KEY = "k3y-that-nobody-may-see";
/**
 * One key serves all the sites, so a single search through a text finds it whichever site it
 * leaked from.
 */
const KEYS = { printables: KEY, thingiverse: KEY, mmf: KEY, sketchfab: KEY };
const outside = await openOutsideWorld();
const printables = outside.host("api.printables.com");
const thingiverse = outside.host("api.thingiverse.com");
const mmf = outside.host("www.myminifactory.com");
const sketchfab = outside.host("api.sketchfab.com");
const elsewhere = outside.host("files.example");

/**
 * Two files share a name, and lost.stl is listed though pack 9 doesn't contain it. The sizes are
 * the listed ones and differ from those in the pack, which shows where a total comes from.
 */
const print = {
  name: "Dragon 龙",
  stls: [
    { id: 1, name: "arm.stl", fileSize: 10 },
    { id: 2, name: "arm.stl", fileSize: 20 },
    { id: 3, name: "lost.stl", fileSize: 30 },
  ],
  downloadPacks: [{ id: "9", fileType: "MODEL_FILES" }],
  images: [{ filePath: "a/b.png" }],
  tags: [{ name: "Beast" }, { name: "" }],
};
/**
 * Nothing is listed here and the pack has no type, so the files can be known just from what is in
 * the pack.
 */
const unlisted = { name: "Dragon", stls: [], downloadPacks: [{ id: "9" }] };
/**
 * The keys are the ids that tests ask for. Pack 10 is refused, pack 11 is an empty archive, and
 * null means that there is no such print.
 */
const prints: Record<string, object | null> = {
  404: null,
  refused: { ...print, downloadPacks: [{ id: "10" }] },
  empty: { ...print, downloadPacks: [{ id: "11" }] },
  unlisted,
};
printables.post("/graphql/", ({ body }, res) => {
  const item = {
    id: 5,
    name: "Dragon",
    image: { filePath: "a/b.png" },
    user: { publicUsername: "Ann" },
    likesCount: 3,
  };
  // Search and details share one address, so the name of the operation decides which answer is
  // given.
  if (body.operationName === "SearchPrints2") {
    // The check uses "in" because null is a real answer here. A fallback for missing values would
    // turn print 404 into the full one.
    res.json({ data: { searchPrints2: { items: [item], totalCount: 70 } } });
  } else res.json({ data: { print: body.variables.id in prints ? prints[body.variables.id] : print } });
});
printables.post("/api/v1/download-packs/10/", (_req, res) => void res.status(403).end());
printables.post("/api/v1/download-packs/11/", (_req, res) => void res.end(zip({})));
printables.post("/api/v1/download-packs/9/", (_req, res) => {
  // The two files called arm.stl stay apart by their folders. Cover.jpg differs from the saved
  // cover.jpg just in case, so it has to become Cover_2.jpg.
  res.end(zip({ "left/arm.stl": "left", "right/arm.stl": "right", "Cover.jpg": "not the cover" }));
});
outside.host("media.printables.com").get("/a/b.png", (_req, res) => void res.end(png()));

thingiverse.get("/search/:q", (_req, res) => {
  res.json({ total: 2, hits: [{ id: 5, name: "Dragon", creator: { name: "Ann" }, is_private: true }] });
});
/**
 * The first two names differ only in case once they are cleaned, so the second becomes A_B_2.stl.
 * The third is cut off, the fourth comes by way of a redirect, and the last has no route. The one
 * without an address isn't counted, which makes 2 of 5 files missing.
 */
const files = [
  { id: 1, name: "a/b.stl", size: 84, download_url: "https://api.thingiverse.com/files/1?v=2" },
  { id: 2, name: "A:B.stl", size: 84, download_url: "https://files.example/model" },
  { id: 3, name: "cut.stl", download_url: "https://files.example/cut" },
  { id: 4, name: "COVER.jpg", download_url: "https://files.example/moved" },
  { id: 5, name: "none.stl" },
  { id: 6, name: "cookie cutter.stl", download_url: "https://files.example/gone" },
];
// The replies for "refused" and "page" repeat the key, so an error that quoted the site's own
// words would give it away.
thingiverse.get("/things/:id/files", ({ params }, res) => {
  if (params.id === "gone") res.json([{ id: 1, name: "a.stl", download_url: "https://files.example/gone" }]);
  else if (params.id === "refused") res.status(401).json({ error: `Bad token ${KEY}` });
  else if (params.id === "page") res.send(`${KEY} is no good`);
  else res.json(files);
});
thingiverse.get("/things/:id", (_req, res) => void res.json({ thumbnail: "https://files.example/picture" }));
// The redirect leads to a foreign host, where the key must not go along.
thingiverse.get("/files/1", (_req, res) => res.redirect("https://files.example/model"));
elsewhere.get("/model", (_req, res) => void res.end(binaryStl()));
elsewhere.get("/picture", (_req, res) => void res.end(png()));
elsewhere.get("/moved", (_req, res) => res.redirect("/picture"));
elsewhere.get("/cut", (_req, res) => breakOff(res.set("Content-Length", "1000"), "half"));

mmf.get("/api/v2/search", ({ query }, res) => {
  // The body is a usable result, so only the status tells that something is wrong.
  if (query.q === "challenged") res.status(202);
  res.json({
    count: 200,
    items: [{ id: 5, name: "Dragon", cover_image: { thumbnail: "https://files.example/picture" } }],
  });
});
mmf.get("/api/v2/objects/:id", ({ params }, res) => {
  const file = { id: 1, filename: "龙.stl", size: 84, download_url: "https://www.myminifactory.com/file?a=1" };
  if (params.id === "refused") res.status(403).json({});
  else if (params.id === "gone")
    res.json({ name: "Dragon", files: [{ ...file, download_url: "https://files.example/gone" }] });
  else res.json({ name: "Dragon", tags: ["beast", { name: "big" }], files: [file, { ...file, filename: "虎.stl" }] });
});
mmf.get("/file", (_req, res) => void res.end(binaryStl()));

sketchfab.get("/v3/models", (_req, res) => {
  // The large picture comes first, yet the search is expected to take the one with a width of 200.
  const images = [
    { width: 1000, url: "https://files.example/large" },
    { width: 200, url: "https://files.example/picture" },
  ];
  res.json({
    results: [{ uid: "u5", name: "Dragon", thumbnails: { images } }],
    next: "https://api.sketchfab.com/?cursor=c2",
  });
});
sketchfab.get("/v3/models/:id/download", ({ params }, res) => {
  if (params.id === "refused") res.status(403).json({});
  else if (params.id === "cut") res.json({ glb: { url: "https://files.example/cut" } });
  else res.json({ gltf: {}, glb: { url: "https://files.example/model" } });
});
sketchfab.get("/v3/models/:id", (_req, res) => {
  res.json({ thumbnails: { images: [{ width: 200, url: "https://files.example/picture" }] } });
});

/**
 * The keys go in through the route and the answer isn't checked. That way a test can also open a
 * library whose secret store refuses them.
 */
async function openSites({ keys = KEYS as object, inMemory = true } = {}) {
  const library = openAssetLibrary();
  const importRunStore = createImportRunStore(library.db);
  const secretStore = createSecretStore({ dataDir: library.DATA_DIR, inMemory });
  const ctx = { ...library, importRunStore, secretStore };
  const ask = await serveToCaller((app) => registerPlatforms(app, ctx));
  await ask("POST /api/platform-auth", keys);
  const listFiles = () =>
    readdirSync(library.DIRS.downloads, { recursive: true }).filter((name) => name !== ".unfinished");
  return { ...ctx, ask, listFiles };
}

/**
 * A row has the site, the query, the expected item and the rest of the reply. Sketchfab tells no
 * total, and 9999 is expected in its place; its cursor is taken out of the "next" address.
 */
const searches = [
  [
    "printables",
    "?q=a&sort=newest",
    { id: "5", cover: "https://media.printables.com/a/b.png", creator: "Ann" },
    { total: 70, limit: 48 },
  ],
  ["thingiverse", "?q=a/b&page=2", { id: "5", creator: "Ann", filesCount: 0 }, { total: 2 }],
  ["mmf", "?q=a&offset=96", { id: "5", cover: "https://files.example/picture" }, { total: 200, offset: 96 }],
  [
    "sketchfab",
    "?q=a",
    { id: "u5", cover: "https://files.example/picture", filesCount: 1 },
    { total: 9999, nextCursor: "c2" },
  ],
] as const;
test("each site is searched in its own words, and answers in ours", async () => {
  const { ask } = await openSites();
  // Emptying the list makes the first three entries below the searches of the first three rows.
  outside.requests.length = 0;
  for (const [source, query, item, rest] of searches) {
    const { status, body } = await ask(`GET /api/${source}/search${query}`);
    expect([status, body]).toMatchObject([200, { list: [{ title: "Dragon", ...item }], ...rest }]);
  }
  const [first, second, third] = outside.requests;
  expect(first!.body).toMatchObject({ variables: { query: "a", limit: 48, offset: 0, ordering: "latest" } });
  // The slash in "a/b" has to be encoded, or it would split the words into two parts of the path.
  expect(second!.url).toContain("/search/a%2Fb?type=things&sort=relevant&page=2&per_page=48&access_token=");
  // An offset of 96 with 48 to a page means that two pages are skipped, so page 3 is asked for.
  expect(third!.url).toContain("page=3");
});

test("a search that a site refuses is no success, whatever the site calls it", async () => {
  const { ask } = await openSites();
  // A 202 lies in the range that HTTP calls successful, so checking for that range alone would let
  // this reply through.
  const answer = await ask("GET /api/mmf/search?q=challenged");
  expect(answer).toMatchObject({ status: 502, body: { error: "MMF API 202" } });
});

/**
 * A row has the site, what lies on disk with folders, the downloaded files of the model, its size
 * and what is missing. Sizes are the listed ones: 10 + 20 = 30 for Printables, 84 + 84 = 168 for
 * Thingiverse, and 0 for Sketchfab, which tells none. Cover_2.jpg of Printables is on disk without
 * being a file of the model.
 */
const grabs = [
  [
    "printables",
    ["Cover_2.jpg", "cover.jpg", "left", "left/arm.stl", "right", "right/arm.stl"],
    ["left/arm.stl", "right/arm.stl"],
    30,
    { names: ["lost.stl"], reason: "1 of 3 files not downloaded: lost.stl" },
  ],
  [
    "thingiverse",
    ["A_B_2.stl", "COVER_2.jpg", "a_b.stl", "cover.jpg"],
    ["a_b.stl", "A_B_2.stl", "COVER_2.jpg"],
    168,
    { names: ["cut.stl", "cookie cutter.stl"], reason: "2 of 5 files not downloaded: cut.stl" },
  ],
  ["mmf", ["虎.stl", "龙.stl"], ["龙.stl", "虎.stl"], 168, { names: [], reason: null }],
  ["sketchfab", ["Dragon_龙.glb", "cover.jpg"], ["Dragon_龙.glb"], 0, { names: [], reason: null }],
] as const;
for (const [source, onDisk, localNames, totalSizeBytes, missing] of grabs) {
  test(`a model of ${source} comes with all the files that it gives, once, and no word of the key`, async () => {
    const { ask, db, DIRS, events, importRunStore, listFiles } = await openSites();
    // The model is expected to land in this collection, although its title is "Dragon 龙" and the
    // case differs.
    db.exec("INSERT INTO collections (id, name) VALUES ('c', 'dragon')");
    outside.requests.length = 0;
    const log = (["log", "warn", "error"] as const).map((name) => vi.spyOn(console, name));
    const wanted = { id: "5", title: "Dragon 龙" };
    const { status, body } = await ask(`POST /api/${source}/grab`, wanted);
    expect([status, body]).toMatchObject([
      200,
      {
        filesCount: localNames.length,
        model: { source, modelId: "5", collectionId: "c", totalSizeBytes, version: 1 + localNames.length },
        receipt: { status: "completed", imported: 1, items: [{ files: localNames.length, reason: missing.reason }] },
      },
    ]);
    // Files that didn't come stay in the model, marked as not downloaded, so both groups can be
    // checked.
    const [there, absent] = [true, false].map((isThere) =>
      body.model.files.filter(({ downloaded }: { downloaded: boolean }) => downloaded === isThere),
    );
    expect(there.map((file: { localName: string }) => file.localName)).toEqual(localNames);
    expect(absent.map((file: { name: string }) => file.name)).toEqual(missing.names);
    // The stored run has to give the same reason as the reply.
    expect(importRunStore.get(body.receipt.runId)!.items).toMatchObject([{ reason: missing.reason }]);
    expect(readdirSync(join(DIRS.downloads, body.model.folder), { recursive: true }).sort()).toEqual(
      [...onDisk].sort(),
    );
    expect(existsSync(join(DIRS.metadata, `${body.model.id}.json`))).toBe(true);
    const before = listFiles();
    const again = await ask(`POST /api/${source}/grab`, wanted);
    expect(again.body).toMatchObject({ alreadyExists: true, receipt: { reused: 1 } });
    expect(listFiles()).toEqual(before);

    const records = db.prepare("SELECT * FROM import_runs, import_items, audit_log").all();
    const told = [body, again.body, events, records, ...log.map((one) => one.mock.calls)];
    expect(JSON.stringify(told)).not.toContain(KEY);
    // These hosts just hand out files and pictures, so no request to them may carry the key.
    const foreign = outside.requests.filter(({ url }) => /files\.example|media\./.test(url));
    expect(JSON.stringify(foreign)).not.toContain(KEY);
    // The console is shared with the tests that follow, so the spies have to come off.
    for (const one of log) one.mockRestore();
  });
}

test("a model that lies in the trash can be fetched again", async () => {
  const { ask, db } = await openSites();
  const { model } = (await ask("POST /api/thingiverse/grab", { id: "5" })).body;
  // Only the mark in the database is set, and the folder stays on disk. The new copy therefore
  // needs a folder of its own, ending in "_1".
  db.prepare("UPDATE models SET deleted = 1 WHERE id = ?").run(model.id);
  const again = (await ask("POST /api/thingiverse/grab", { id: "5" })).body;
  expect([again.success, again.model?.folder]).toEqual([true, `${model.folder}_1`]);
});

test("a model of printables that is deleted for good takes along what its pack has beside the models", async () => {
  const { ask, db, DIRS, deleteMetadata, listFiles } = await openSites();
  const { model } = (await ask("POST /api/printables/grab", { id: "5" })).body;
  // This file is in the folder but not among the model's files. Deleting just the files that the
  // model names would leave it behind.
  expect(listFiles()).toContain(join(model.folder, "Cover_2.jpg"));
  db.exec("UPDATE models SET deleted = 1");
  await purgeAssets({ db, DIRS, deleteMetadata }, [model.id]);
  // The list includes folders, so the model's own folder has to be gone as well.
  expect(listFiles()).toEqual([]);
});

/**
 * A row has the site, the id that brings about the failure, the status and the error. Just the
 * missing print gets 404, the others end in 500.
 */
const failures = [
  ["printables", "404", 404, "模型未找到"],
  ["printables", "refused", 500, "No Printables files could be downloaded."],
  ["printables", "empty", 500, "No Printables files could be downloaded."],
  ["thingiverse", "gone", 500, "No Thingiverse files could be downloaded."],
  ["mmf", "gone", 500, "No MMF files could be downloaded."],
  ["thingiverse", "refused", 500, "Thingiverse API 401"],
  ["thingiverse", "page", 500, "Thingiverse answered with something other than JSON."],
  ["mmf", "refused", 500, "MMF API 403"],
  ["sketchfab", "refused", 500, "下载权限不足 (403) — 需要 Sketchfab Pro"],
  ["sketchfab", "cut", 500, "Download response aborted"],
] as const;
test("a grab that fails leaves nothing but its record", async () => {
  const { ask, db, listFiles } = await openSites();
  for (const [source, id, status, error] of failures) {
    const answer = await ask(`POST /api/${source}/grab`, { id });
    // A failed grab still has a receipt, and it counts the one item as failed.
    expect(answer).toMatchObject({ status, body: { error, receipt: { status: "failed", failed: 1 } } });
    expect(JSON.stringify(answer.body)).not.toContain(KEY);
  }
  expect(listFiles()).toEqual([]);
  expect(db.prepare("SELECT count(*) FROM models").pluck().get()).toBe(0);
});

test("files that a print doesn't list are there, too", async () => {
  const { ask } = await openSites();
  const { body } = await ask("POST /api/printables/grab", { id: "unlisted" });
  // The sizes are those of the unpacked contents, 4 bytes for "left" and 5 for "right". This print
  // has no picture of its own, so Cover.jpg keeps its name.
  expect(body.model.files).toMatchObject([
    { name: "arm.stl", localName: "left/arm.stl", size: 4 },
    { name: "arm.stl", localName: "right/arm.stl", size: 5 },
    { name: "Cover.jpg", localName: "Cover.jpg" },
  ]);
});

test("a grab that is cancelled stops before the next file", async () => {
  const { ask, db, listFiles, importRunStore } = await openSites();
  // The reply with the run's id isn't there yet while a file is being served, so the id is looked
  // up among the running imports.
  const runId = () => importRunStore.list({ status: "running" })[0]!.runId;
  // The cancellation is requested during the first file. That file still arrives in full, and the
  // import has to stop before the second.
  outside.host("slow.example").get("/file", (_req, res) => {
    importRunStore.requestCancel(runId());
    res.end("file");
  });
  // The slow file must come first in the shared list. It is taken out again below, as the other
  // grabs read the same list.
  files.unshift({ id: 0, name: "slow.stl", size: 4, download_url: "https://slow.example/file" });
  const { status, body } = await ask("POST /api/thingiverse/grab", { id: "7" });
  files.shift();
  expect([status, body.error]).toEqual([500, "Import cancelled"]);
  expect(listFiles()).toEqual([]);
  // The run ends as cancelled, which is kept apart from a failed one.
  expect(db.prepare("SELECT status FROM import_runs").pluck().all()).toEqual(["cancelled"]);
});

test("keys that a file still holds go to the safe place, and what else it holds stays", async () => {
  const { ask, DATA_DIR } = await openSites({ keys: {} });
  const path = join(DATA_DIR, "platform-auth.json");
  // One value is a key, one is a number that can't be a key, and one has nothing to do with the
  // sites.
  writeFileSync(path, JSON.stringify({ thingiverse: KEY, mmf: 5, theme: "dark" }));
  const unset = { printablesSet: false, mmfSet: false, sketchfabSet: false };
  expect((await ask("GET /api/platform-auth")).body).toEqual({ ...unset, thingiverseSet: true });
  // A blank value leaves the stored key as it is, and a name that isn't a site is passed over.
  await ask("POST /api/platform-auth", { thingiverse: " ", mmf: ` ${KEY} `, other: 1 });
  expect((await ask("GET /api/platform-auth")).body).toEqual({ ...unset, thingiverseSet: true, mmfSet: true });
  // Unlike a blank, null removes the key.
  await ask("POST /api/platform-auth", { thingiverse: null });
  expect((await ask("GET /api/platform-auth")).body).toMatchObject({ thingiverseSet: false, mmfSet: true });
  // The entries of both sites are gone from the file, even the number, and the theme is left.
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({ theme: "dark" });
});

test("without a safe place no key is kept, and sites that want one aren't asked", async () => {
  const { ask } = await openSites({ inMemory: false });
  expect((await ask("POST /api/platform-auth", KEYS)).status).toBe(503);
  // These three need a key and answer 401 without one. Printables below can still be asked.
  for (const request of ["GET /api/thingiverse/search", "GET /api/mmf/search", "POST /api/sketchfab/grab"]) {
    expect((await ask(request, request.startsWith("POST") ? {} : undefined)).status).toBe(401);
  }
  const { body } = await ask("POST /api/printables/grab", { id: "5" });
  // Without a key the model is recorded but its files aren't fetched. The size is that of all
  // three listed files, 10 + 20 + 30 = 60, and the version stays at 1.
  expect(body).toMatchObject({ filesCount: 0, model: { hasDownloads: false, totalSizeBytes: 60, version: 1 } });
});
