/*
 * Imports real folders into a test library over HTTP and checks the receipts, the database rows
 * and the files on disk. A shared setup registers the import routes on one context and returns
 * helpers that write source files, start an import, wait for its end and list the assets. Many
 * tests step into a running import at a chosen moment, through the callback for new assets, a spy
 * on the pause check, replaced file system calls or a stopped clock. Others make the database
 * refuse something with a trigger, to see what an import leaves behind when it fails.
 */
import fs, { readdirSync, readFileSync, rmSync, statSync, symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ImportReceiptItem } from "../../../common/import-contracts.ts";
import { ALL_NEW_CONTENT } from "../../../common/import-questions.ts";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile, putOldFile } from "../../../testing/folders.ts";
import { png, threeMf, zip } from "../../../testing/samples.ts";
import { replaceCalls } from "../../../testing/system-calls.ts";
import { type ModelRow, rowToModel } from "../../db/asset-record.ts";
import { findFileToRead } from "../../files/asset-files.ts";
import { fingerprintLocalBuffer } from "../../files/local-file-identity.ts";
import { createFolderImportJobs } from "../../imports/folder/folder-import-jobs.ts";
import { createImportRetryRegistry } from "../../imports/import-retry-registry.ts";
import { createImportRunStore } from "../../imports/import-run-store.ts";
import { registerModelFileRoutes } from "../assets/model-files.ts";
import { registerAssetImportRoutes } from "./asset-import.ts";
import { registerImportFromDownloadRoute } from "./import-from-download.ts";
import { registerImportJobRoutes } from "./import-jobs.ts";
import { registerScanAndImportRoute } from "./scan-and-import.ts";

/** `onAsset` is called right after each new asset has come into the library, with the number of assets so far. */
async function startImports(onAsset: (count: number) => void = () => {}) {
  const library = openAssetLibrary();
  let assetCount = 0;
  // The routes share this one context, so an upload and a folder import in the same test meet in
  // one library and one run store.
  const context = {
    ...library,
    importRunStore: createImportRunStore(library.db),
    folderImportJobs: createFolderImportJobs(),
    importRetryRegistry: createImportRetryRegistry(),
    plugins: { find: () => null, isReleaseAllowed: () => false },
    emitEvent(...event: Parameters<typeof library.emitEvent>) {
      library.emitEvent(...event);
      // The callback runs inside the import's own call to emitEvent. What a test does in it, such
      // as deleting a source file or pausing the run, has happened before the import takes its
      // next step.
      if (event[0] === "model.created") onAsset(++assetCount);
    },
  };
  const ask = await serveToCaller((app) => {
    registerImportJobRoutes(app, context);
    registerScanAndImportRoute(app, context);
    registerAssetImportRoutes(app, context);
    registerModelFileRoutes(app, context);
    registerImportFromDownloadRoute(app, context);
  });
  const folder = createTestFolder();
  // The content is the file's relative name unless a test gives another, so files with different
  // names differ. A double has to be asked for, as in put("again.stl", "CON.stl").
  const put = (name: string, content: string | Uint8Array = name) => putOldFile(join(folder, name), content);
  return { ...context, ask, folder, put, post, importFolder, waitForEnd, listAssets };

  function post(more: object = {}) {
    // The extra fields come last, so a test can replace even the folder or the confirmation.
    return ask("POST /api/scan-and-import", { folderPath: folder, confirmed: true, ...more });
  }

  async function importFolder(more?: object) {
    const { status, body } = await post(more);
    expect(status).toBe(200);
    return waitForEnd(body.jobId);
  }

  // The expectation in readEnd throws while the job still runs, which makes waitFor ask again
  // every 10 ms. Failed and cancelled jobs count as ended too, so a test that cares has to check
  // the status itself.
  function waitForEnd(jobId: string) {
    const readEnd = async () => {
      const { body } = await ask(`GET /api/jobs/${jobId}`);
      expect(["done", "cancelled", "failed"]).toContain(body.status);
      return body;
    };
    return vi.waitFor(readEnd, { timeout: 300_000, interval: 10 });
  }

  function listAssets() {
    // The row order is the order of arrival, and many tests rely on it when they pick assets by
    // index.
    const rows = library.db.prepare<[], ModelRow>("SELECT * FROM models ORDER BY rowid").all();
    return rows.map((row) => rowToModel(row));
  }
}

/** Every file of a folder with its content and its times. */
function photograph(folder: string) {
  // A symbolic link isn't a file for its directory entry, so links are left out of the picture.
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.map((entry) => {
    const path = join(entry.parentPath, entry.name);
    const { mtimeMs, ctimeMs } = statSync(path);
    // Latin-1 gives one character for each byte, so binary content is compared without loss. The
    // ctime is there because it also moves when a file's mtime has been set back after a change.
    return [path, readFileSync(path, "latin1"), mtimeMs, ctimeMs] as const;
  });
}

/**
 * Names with a dot in front are working folders, such as ".unfinished" or a copy that ends in
 * ".part". What remains should match the folders of the assets one to one.
 */
function listVisible(folder: string) {
  return readdirSync(folder).filter((name) => !name.startsWith("."));
}

test("a folder of everything arrives once, the receipt tells of each unit, and the sources are as before", async () => {
  const { db, DIRS, folder, put, importFolder, listAssets } = await startImports((count) => {
    // By the first asset the scan has already listed this file, so it is missing only when its
    // turn to be copied comes.
    if (count === 1) rmSync(join(folder, "vanished.stl"));
  });
  // The database refuses the file row of one unit. The others have to come in all the same, and
  // the message has to appear in the receipt.
  db.exec(`
    CREATE TRIGGER refuse BEFORE INSERT ON model_files WHEN NEW.name = 'refused.stl'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END
  `);
  for (const name of ["龙 🐉_12345.stl", "CON.stl", "a?b*c.stl", "refused.stl", "vanished.stl", "notes.unknown"])
    put(name);
  put("again.stl", "CON.stl");
  put("Dragon/wing.stl");
  put("Dragon/parts/WING.stl");
  // In the library these two names clash because they differ only in case, so one copy gets "
  // (2)". The wing.stl one folder higher clashes with neither.
  put("Dragon/parts/wing.stl", "small letters");
  // The link leads back to the folder itself, so a scan that followed it would go round in
  // circles.
  symlinkSync(folder, join(folder, "circle"));
  const sources = photograph(folder);

  const job = await importFolder();
  expect(photograph(folder)).toEqual(sources.filter(([path]) => !path.endsWith("vanished.stl")));
  const outcomes = job.receipt.items.map(({ name, status, reason, error }: ImportReceiptItem) => {
    return [name, status, reason ?? error].filter((text) => text !== null).join(", ");
  });
  // "again" is handled before "CON" and has the same content, so "again" is imported and "CON" is
  // reused, whichever was written first.
  expect(outcomes).toEqual([
    "a?b*c, imported",
    "again, imported",
    "CON, reused, content_match",
    "refused, failed, disk full",
    "vanished, failed, Failed to copy vanished.stl into the local library: ENOENT: no such file or directory",
    "龙 🐉, imported",
    "Dragon, imported",
    "notes.unknown, ignored, unsupported_extension",
    "circle, ignored, symbolic_link_not_followed",
  ]);
  const assets = listAssets();
  // The two failed units and the reused one have left no folder behind: four assets, four folders.
  expect(listVisible(DIRS.downloads).sort()).toEqual(assets.map(({ folder }) => folder).sort());
  // The digits at the end of "龙 🐉_12345" become the model id and are gone from the name, but the
  // folder still ends with them.
  expect(assets[2]).toMatchObject({ modelId: "12345", folder: expect.stringMatching(/^local_.{8}_+12345$/) });
  const dragon = assets[3]!;
  expect(dragon.files.map(({ localName }) => localName)).toEqual(["parts/wing.stl", "parts/WING (2).stl", "wing.stl"]);
  // The rows hold the path from the downloads folder on, the asset's own list only the path inside
  // its folder. Both have to keep the same order.
  const rows = db.prepare("SELECT localName FROM model_files WHERE modelId = ? ORDER BY rowid").pluck().all(dragon.id);
  expect(rows).toEqual(dragon.files.map(({ localName }) => join(dragon.folder!, localName!)));
  // Shows that the new name went to the right file: parts/wing.stl kept its own content and didn't
  // get that of WING.stl.
  expect(readFileSync(join(DIRS.downloads, String(rows[0])), "utf8")).toBe("small letters");
});

test("a file isn't taken for the double of one that never came into the library", async () => {
  const { db, put, importFolder } = await startImports();
  // Both files called "broken" are refused when their asset is inserted, so the content "twins" is
  // seen once before the library really has it.
  db.exec(`
    CREATE TRIGGER refuse BEFORE INSERT ON models WHEN NEW.name = 'broken'
    BEGIN SELECT RAISE(ABORT, 'refused'); END
  `);
  put("a.stl");
  put("broken.stl", "twins");
  put("broken.txt", "of the same name");
  put("double.stl", "twins");
  put("triple.stl", "twins");
  const { files } = await importFolder();
  const outcomes = files.map(({ name, status, reason, error, existingName }: Record<string, string>) => {
    return [name, status, reason ?? error, existingName].filter(Boolean).join(", ");
  });
  // double.stl has the content of the refused broken.stl and must still be imported. From then on
  // the library has that content, so triple.stl is reused and names "double" as the one it
  // matches.
  expect(outcomes.sort()).toEqual([
    "a, imported",
    "broken, failed, refused",
    "broken, failed, refused",
    "double, imported",
    "triple, reused, content_match, double",
  ]);
});

test("what goes to the trash while an import runs keeps nothing out", async () => {
  const { db, put, importFolder, listAssets } = await startImports((count) => {
    // The first import brings two assets, so the third is "first" in the second import. It is
    // handled before ring and Vase, which are thus thrown away after the run has begun and before
    // their turn.
    if (count === 3) db.exec("UPDATE models SET deleted = 1 WHERE name IN ('ring', 'Vase')");
  });
  put("ring.stl");
  put("Vase/a.stl");
  await importFolder();
  put("first.stl");
  expect(await importFolder()).toMatchObject({ imported: 3, reused: 0, review: 0 });
  // The list doesn't leave out deleted rows, so ring and Vase show up twice, once from the trash
  // and once new.
  const names = listAssets().map(({ name }) => name);
  expect(names.sort()).toEqual(["Vase", "Vase", "first", "ring", "ring"]);
});

test("what lies in two folders that are imported at the same time comes once", async () => {
  const { DIRS, importRunStore, put, importFolder, listAssets } = await startImports();
  const folderPath = createTestFolder();
  for (const name of ["Lamp/a.stl", "Lamp/b.stl", "Vase/a.stl"]) {
    put(name);
    putOldFile(join(folderPath, name), name);
  }
  // Taken out before the spy takes its place, so that the mock can still hand over to the real
  // function.
  const { waitWhilePaused } = importRunStore;
  let other: Promise<unknown> | undefined;
  vi.spyOn(importRunStore, "waitWhilePaused").mockImplementation(async (runId) => {
    const isCopying = readdirSync(DIRS.downloads).some((name) => name.endsWith(".part"));
    // A ".part" folder shows that the first import has decided to copy and isn't done. The second
    // one then runs from start to end inside this wait. It calls the same mock, and finds "other"
    // already set, so it doesn't start a third.
    if (isCopying && !other) {
      other = importFolder({ folderPath });
      await other;
    }
    return waitWhilePaused(runId);
  });
  // The import that began first finishes last. It has to notice that Lamp and Vase have arrived
  // meanwhile, drop its own copies and report both as reused.
  expect(await importFolder()).toMatchObject({ imported: 0, reused: 2 });
  expect(await other).toMatchObject({ imported: 2 });
  expect(listVisible(DIRS.downloads).sort()).toEqual(
    listAssets()
      .map(({ folder }) => folder)
      .sort(),
  );
});

const data = Buffer.from("lamp").toString("base64");
const files = [{ filename: "lamp.stl", data }];
const OTHER_WAYS = [
  { way: "an upload", request: "POST /api/assets/import", body: { files } },
  { way: "an upload as one asset", request: "POST /api/assets/import", body: { files, mode: "attach" } },
  { way: "another program", request: "POST /api/upload-file", body: files[0] },
  { way: "a download", request: "POST /api/import-from-download", body: files[0] },
];
for (const { way, request, body } of OTHER_WAYS) {
  test(`what a folder import and ${way} bring in at the same time comes once, whoever is done first`, async () => {
    // Each order gets a library of its own, because after the first round the file would be known
    // from the start.
    for (const isFolderFirst of [true, false]) {
      const { DIRS, ask, put, importFolder, listAssets } = await startImports();
      put("lamp.stl", "lamp");
      // This route takes a file that already lies in the downloads folder, so it has to be put
      // there first.
      if (way === "a download") putFile(join(DIRS.downloads, "lamp.stl"), "lamp");
      const bringIn = () => ask(request, body);
      // The slow one starts first and is held at its first fsync until the quick one has ended.
      // With isFolderFirst the upload is therefore the one that is held.
      const [quick, slow] = isFolderFirst ? [importFolder, bringIn] : [bringIn, importFolder];
      let quickEnd: Promise<unknown> | undefined;
      // Whoever waits for the disk has looked whether the library has the file, and not yet written its rows.
      const { fsync } = fs;
      replaceCalls(fs, {
        fsync(file: number, done: fs.NoParamCallback) {
          // Only the first fsync is held. The quick import syncs files too, and would wait for
          // itself if its calls were held as well.
          if (quickEnd) return fsync(file, done);
          quickEnd = quick();
          // With finally the held call goes on even if the quick import fails. Otherwise the slow
          // one would never end, and the test would time out instead of showing the error.
          void quickEnd.finally(() => fsync(file, done));
        },
      });
      await slow();
      await quickEnd;
      expect(listAssets().map(({ name }) => name)).toEqual(["lamp"]);
    }
  });
}

test("an upload doesn't wait for the end of a bundle whose projects all begin with the same file", async () => {
  const { db, ask } = await startImports();
  const fileHash = fingerprintLocalBuffer(Buffer.from("lamp"));
  // Two files make these assets projects that merely begin with the uploaded file, so none of them
  // is the same thing as the upload.
  const project = [{ name: "lamp.stl" }, { name: "shade.stl" }];
  let left = 20;
  const { fsync } = fs;
  replaceCalls(fs, {
    fsync(file: number, done: fs.NoParamCallback) {
      // With each sync another project with the same first file appears, as if a bundle were being
      // imported alongside, up to 20 of them.
      if (left > 0) addAsset(db, { id: `project ${left--}`, fileHash, files: project });
      fsync(file, done);
    },
  });
  const duplicateDecisions = { "local-upload:file:1": "keep_both" };
  const { body } = await ask("POST /api/assets/import", { files, duplicateDecisions });
  expect(body.imported).toBe(1);
  // If each new match sent the upload back to the start, it would go on syncing until all 20 were
  // used up. Some being left shows that it ended before the bundle did.
  expect(left).toBeGreaterThan(0);
});

test("what is changed between the decision and the copy is neither taken for what it was nor left out", async () => {
  const { DIRS, folder, importRunStore, put, importFolder, listAssets } = await startImports();
  put("1.txt", "known");
  put("2.txt");
  put("3.txt");
  put("4 first twin.txt", "twins");
  put("5 second twin.txt", "twins");
  put("6 known.txt", "known");
  put("4 first twin.xlsx", "of the same name");
  const { waitWhilePaused } = importRunStore;
  vi.spyOn(importRunStore, "waitWhilePaused").mockImplementation(async (runId) => {
    // The folder of the copy takes its name from the file, with underscores for the blanks. Its
    // presence means that the units have been decided about, and the check of "6 known.txt" makes
    // the edits happen once.
    const isAboutToCopy = readdirSync(DIRS.downloads).some((name) => /^\.local_.*first_twin.*\.part$/.test(name));
    if (isAboutToCopy && readFileSync(join(folder, "6 known.txt"), "utf8") === "known") {
      put("4 first twin.txt", "edited");
      put("6 known.txt", "edited too");
    }
    return waitWhilePaused(runId);
  });
  // Before the edits, 5 was a double of 4, and 6 a double of 1. Afterwards neither is true, so all
  // seven files have to come in, the .xlsx among them.
  expect(await importFolder()).toMatchObject({ imported: 7, reused: 0, review: 0 });
  // Keyed by file name and not by asset name, since two of the files differ only in their
  // extension.
  const hashes = new Map(listAssets().map(({ files, fileHash }) => [files[0]!.name, fileHash]));
  expect(hashes.get("4 first twin.txt")).toBe(fingerprintLocalBuffer("edited"));
  expect(hashes.get("5 second twin.txt")).toBe(fingerprintLocalBuffer("twins"));
  expect(hashes.get("6 known.txt")).toBe(fingerprintLocalBuffer("edited too"));
});

test("a project that an asset holds isn't left out when one of its files is changed while others are copied", async () => {
  const { DIRS, importRunStore, put, importFolder } = await startImports();
  put("Vase/a.stl", "vase");
  put("Vase/b.stl", "its foot");
  await importFolder();
  put("1.txt"); // comes by itself; the next two are decided about together
  put("2 copied.txt", "new");
  const { waitWhilePaused } = importRunStore;
  vi.spyOn(importRunStore, "waitWhilePaused").mockImplementation(async (runId) => {
    if (readdirSync(DIRS.downloads).some((name) => /^\.local_.*copied.*\.part$/.test(name)))
      put("Vase/b.stl", "its feet");
    return waitWhilePaused(runId);
  });
  const { files } = await importFolder();
  // Vase was unchanged when it was decided about and would have counted as reused. Its content is
  // looked at again after the copy, and the user is asked.
  expect(files[2]).toMatchObject({ name: "Vase", status: "review", reason: "same_name_different_content" });
});

test("a file that is still being written comes after all others, as it is in the end", async () => {
  const start = Date.now();
  const now = vi.spyOn(Date, "now").mockReturnValue(start); // it doesn't go on by itself
  onTestFinished(() => void vi.restoreAllMocks());
  // The time of change is one second before the stopped clock, which makes the file look as if it
  // were still being written. "put" is set by the line below, before anything calls this.
  const write = (content: string) => utimesSync(put("1 growing.stl", content), start / 1000, start / 1000 - 1);
  const { put, importFolder, listAssets } = await startImports((count) => {
    // The third asset is the last of the files that were finished from the start. Now the growing
    // file gets its end, and the clock moves on until its last change is six seconds ago.
    if (count !== 3) return;
    write("the whole model");
    now.mockReturnValue(start + 5000);
  });
  write("the who");
  for (const name of ["2.stl", "3.stl", "4.stl"]) put(name);
  expect(await importFolder()).toMatchObject({ imported: 4, failed: 0 });
  // By name the growing file would be first. It comes last, with the 15 bytes of "the whole model"
  // and not the seven of the first scan.
  expect(listAssets().map(({ name }) => name)).toEqual(["2", "3", "4", "1 growing"]);
  expect(listAssets().at(-1)).toMatchObject({
    files: [{ size: 15 }],
    fileHash: fingerprintLocalBuffer("the whole model"),
  });
});

test("a project of which a file is saved right after its copy comes with what was saved", async () => {
  const { DIRS, importRunStore, put, importFolder, listAssets } = await startImports();
  for (let number = 10; number < 50; number++) put(`Kit/${number}.txt`, "half"); // too many to be copied at once
  const { waitWhilePaused } = importRunStore;
  let isSaved = false;
  vi.spyOn(importRunStore, "waitWhilePaused").mockImplementation(async (runId) => {
    const copies = readdirSync(DIRS.downloads, { recursive: true }).filter((path) => String(path).endsWith("10.txt"));
    // The first file has been copied, but the project isn't complete. The source is changed once
    // at this point, so the copy that was made is out of date.
    if (copies.length > 0 && !isSaved) {
      put("Kit/10.txt", "the whole");
      isSaved = true;
    }
    return waitWhilePaused(runId);
  });
  expect(await importFolder()).toMatchObject({ imported: 1 });
  const { folder, files } = listAssets()[0]!;
  // "the whole" has nine bytes and "half" four, so the size in the record must come from the
  // second copy. The flag shows that the file was really changed during the run.
  expect([isSaved, files[0]!.size]).toEqual([true, 9]);
  expect(readFileSync(join(DIRS.downloads, folder!, "10.txt"), "utf8")).toBe("the whole");
  expect(listVisible(DIRS.downloads)).toEqual([folder]);
});

test("a project into whose folder files are still being copied comes with all of them", async () => {
  const { put, importFolder, listAssets } = await startImports((count) => {
    // The scan has seen only b.stl in Kit by now. The two new files lie in the folder before it is
    // Kit's turn, one of them in a subfolder that didn't exist.
    if (count !== 1) return;
    put("Kit/a.stl");
    put("Kit/parts/c.stl");
  });
  put("first.stl");
  put("Kit/b.stl");
  put("Other/d.stl");
  expect(await importFolder()).toMatchObject({ imported: 3 });
  // Kit has changed since the scan, so it is put off until after Other and then taken with its
  // three files.
  expect(listAssets().map(({ name, files }) => [name, files.length])).toEqual([
    ["first", 1],
    ["Other", 1],
    ["Kit", 3],
  ]);
});

test("a project that is written to all the time fails after a minute, and says which file it was", async () => {
  const start = Date.now();
  let clockMs = 0;
  vi.spyOn(Date, "now").mockReturnValue(start);
  // The wall clock stands still, so b.txt stays one second old for good. This clock jumps 20
  // seconds with each reading, so a minute of waiting is over after three more readings.
  vi.spyOn(performance, "now").mockImplementation(() => (clockMs += 20_000));
  onTestFinished(() => void vi.restoreAllMocks());
  const { put, importFolder, listAssets, previews } = await startImports();
  put("Kit/a.stl");
  utimesSync(put("Kit/b.txt"), start / 1000, start / 1000 - 1);
  put("other.stl");
  const { files } = await importFolder();
  // The message names b.txt, the file that was held to be in use, and not a.stl, which comes first
  // in the project.
  const error = "Failed to copy b.txt into the local library: Another program is still writing this file.";
  expect(files).toMatchObject([
    { name: "other", status: "imported" },
    { name: "Kit", status: "failed", error },
  ]);
  // The project that failed has neither an asset nor a preview; both belong to "other".
  expect([listAssets().length, previews.length]).toEqual([1, 1]);
});

test("units that can't be stored together leave nothing, say so one by one, and come with the next import", async () => {
  const { db, DIRS, put, importFolder, listAssets } = await startImports();
  // A row that points to nothing is only found out when the transaction ends.
  db.exec(`
    CREATE TABLE ends (id REFERENCES models DEFERRABLE INITIALLY DEFERRED);
    CREATE TRIGGER refuse AFTER INSERT ON models WHEN (SELECT count(*) FROM models) > 1
    BEGIN INSERT INTO ends VALUES ('nowhere'); END
  `);
  for (let number = 1; number <= 20; number++) put(`part ${number}.txt`);
  // The first unit makes one row, and the trigger lets it pass. Any further one raises the count
  // to two, so its transaction fails at the end, in a group as well as alone, and the count falls
  // back to one.
  const { imported, failed, files } = await importFolder();
  expect({ imported, failed }).toEqual({ imported: 1, failed: 19 });
  expect(files[19]).toMatchObject({ status: "failed", error: "FOREIGN KEY constraint failed" });
  expect(listVisible(DIRS.downloads)).toEqual(listAssets().map(({ folder }) => folder));
  // The copies were complete when the transaction failed, so they have to be cleared away from the
  // working folder too.
  expect(readdirSync(join(DIRS.downloads, ".unfinished"))).toEqual([]);
  db.exec("DROP TRIGGER refuse");
  // The failed units must not be remembered as known: 19 come in now, and only the one that was
  // stored is reused.
  expect(await importFolder()).toMatchObject({ imported: 19, reused: 1, failed: 0 });
  expect(listVisible(DIRS.downloads)).toHaveLength(20);
});

test("an import onto a slow disk keeps nobody waiting for more than a few of its folders", async () => {
  const { put, importFolder, listAssets } = await startImports();
  for (let number = 0; number < 15; number++) put(`${number}.stl`);
  let inTurn = 0;
  let mostInTurn = 0;
  const slowly = <Given extends unknown[]>(call: (...given: Given) => unknown) => {
    return (...given: Given) => {
      // The count goes back to zero once the event loop gets to its next immediates, so it tells
      // how many of these calls were made in one go, while no request could be served.
      if (inTurn++ === 0) setImmediate(() => (inTurn = 0)); // when others have theirs
      mostInTurn = Math.max(mostInTurn, inTurn);
      // Blocks the whole thread for 30 ms, as a synchronous call to a slow disk would. A timer
      // wouldn't do, since it would let others have their turn.
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 30);
      return call(...given);
    };
  };
  // The real functions are read here before they are replaced, so the slow versions don't call
  // themselves.
  replaceCalls(fs, {
    mkdirSync: slowly(fs.mkdirSync),
    renameSync: slowly(fs.renameSync),
    unlinkSync: slowly(fs.unlinkSync),
  });
  await importFolder();
  expect(listAssets()).toHaveLength(15);
  // Fewer than 12 calls at 30 ms block for about a third of a second at most. With 15 folders, one
  // rename for each in a single go would already be too many.
  expect(mostInTurn).toBeLessThan(12);
});

test("while an import is paused, the assets that it has brought in get their covers", async () => {
  const { put, post, importRunStore, listAssets, previews, waitForEnd } = await startImports((count) => {
    // The run is looked up in the store, because the answer with the job id may not have arrived
    // yet.
    if (count === 2) importRunStore.pause(importRunStore.list()[0]!.runId); // in the middle of a group
  });
  for (let number = 1; number <= 8; number++) put(`${number}.stl`);
  const { jobId } = (await post()).body;
  const isPictured = () => {
    const picturedIds = previews.map(({ modelId }) => modelId);
    expect(new Set(picturedIds)).toEqual(new Set(listAssets().map(({ id }) => id)));
    // The first asset comes by itself, so one preview wouldn't show that a group which was
    // interrupted by the pause gets its covers too.
    expect(previews.length).toBeGreaterThan(1);
  };
  await vi.waitFor(isPictured);
  // Checked after the previews have come, to be sure that they were made during the pause and not
  // after the end.
  expect(importRunStore.get(jobId)).toMatchObject({ status: "paused" });
  importRunStore.resume(jobId);
  expect(await waitForEnd(jobId)).toMatchObject({ imported: 8 });
  await vi.waitFor(isPictured);
});

test("a project shows its first model, and the file that duplicates are found by stays the first", async () => {
  const { DIRS, put, importFolder, listAssets, previews, db } = await startImports();
  for (const name of ["drkwood.jpg", "note.txt", "spider.obj", "web.stl"]) put(`Spider/${name}`);
  await importFolder();
  const [spider] = listAssets();
  const path = join(DIRS.downloads, spider!.folder!, "spider.obj");
  // The picture comes first by name, but the preview is made from spider.obj, the first file that
  // is a model.
  expect(previews).toMatchObject([{ filePath: path }]);
  expect(
    JSON.parse(String(db.prepare("SELECT payload FROM job_queue WHERE modelId <> ''").pluck().get())),
  ).toMatchObject({ filePath: path, assetType: "3d_model" });
  // The fingerprint stays that of the first file, the picture. If it moved to the model that is
  // shown, a later import would compare different files.
  expect(spider!.fileHash).toBe(fingerprintLocalBuffer("Spider/drkwood.jpg"));
});

test("archives and 3MF files give their assets covers, tags and notes, and never replace a file of the user's", async () => {
  const { DIRS, put, importFolder, listAssets } = await startImports();
  const thumbnail = png(3, 3);
  // The keywords are separated by two kinds of marks and name "hook" twice, which should give two
  // tags. The author's name is escaped as in XML and has to be readable in the notes.
  const metadata = { Author: "Ann &amp; Bo", Description: "Bracket", Keywords: "hook、wall; hook" };
  const described = threeMf({ metadata, members: { "Metadata/plate_1.png": thumbnail } });
  put("Own cover/box.3mf", described);
  // This name differs from "cover.png" only in case, so a cover written into the asset's folder
  // could overwrite it.
  put("Own cover/Cover.PNG", "the user's");
  put("pack.zip", zip({ "in/box.3mf": described, "photo.png": "no", "._photo.png": "never" }));
  put("pictures.zip", zip({ "cover.png": "only pictures" }));
  await importFolder();

  // Loose files come before folders, so the two archives are first.
  const [pack, pictures, ownCover] = listAssets();
  // The cover goes into the folder for covers under the asset's id, because the user has a file of
  // that name in the project.
  expect(ownCover).toMatchObject({ cover: `${ownCover!.id}.png`, tags: ["hook", "wall"], notes: "作者：Ann & Bo" });
  expect(readFileSync(join(DIRS.covers, ownCover!.cover!))).toEqual(thumbnail);
  expect(readFileSync(join(DIRS.downloads, ownCover!.folder!, "Cover.PNG"), "utf8")).toBe("the user's");

  const archive = join(DIRS.downloads, pack!.folder!, "pack.zip");
  // Nothing stands in the way here, so the cover lies beside the archive. It was taken from a 3MF
  // file that is itself inside the zip.
  expect(pack).toMatchObject({ cover: "cover.png", assetType: "3d_model", version: 2 });
  // The archive is kept and its members are listed after it, each with the archive's path, "::"
  // and its own path inside. "._photo.png" isn't listed.
  expect(pack!.files).toMatchObject([
    { localName: "pack.zip", originalArchive: true },
    { name: "box.3mf", archivePath: `${archive}::in/box.3mf` },
    { name: "photo.png", archivePath: `${archive}::photo.png` },
  ]);
  expect(readFileSync(join(DIRS.downloads, pack!.folder!, "cover.png"))).toEqual(thumbnail);
  // An archive with nothing but pictures isn't opened up into members, and its picture doesn't
  // become a cover.
  expect(pictures).toMatchObject({ cover: null, assetType: "archive", files: [{ opaqueArchive: true }] });
});

test("an indexed folder stays where it is, and its assets find all their files", async () => {
  const { db, DIRS, folder, put, previews, importFolder, listAssets } = await startImports();
  put("Dragon/files/body.stl");
  put("Dragon/images/photo.png");
  put("pack.zip", zip({ "part.stl": "part" }));
  await importFolder({ storageMode: "index" });
  const [pack, dragon] = listAssets();
  expect(dragon).toMatchObject({
    folder: join(folder, "Dragon"),
    hasDownloads: false,
    storageMode: "index",
    version: 1,
  });
  // The files lie in subfolders of the user's folder, and each must be found there by its record
  // alone, since there is no copy to fall back on.
  const paths = dragon!.files.map((entry) => findFileToRead(DIRS, dragon!, entry));
  expect(paths).toEqual([join(folder, "Dragon/files/body.stl"), join(folder, "Dragon/images/photo.png")]);
  expect(pack!.files).toMatchObject([{ archivePath: `${join(folder, "pack.zip")}::part.stl`, downloaded: false }]);
  expect(previews.map(({ filePath }) => filePath)).toEqual([join(folder, "pack.zip"), paths[0]]);
  expect(db.prepare("SELECT count(*) FROM model_files").pluck().get()).toBe(0);
  // Looks at hidden names too: indexing doesn't even leave a working folder behind.
  expect(readdirSync(DIRS.downloads)).toEqual([]);
});

test("what is only indexed keeps no copy out, and copies keep out whatever comes later", async () => {
  const { DIRS, put, importFolder, folder, listAssets } = await startImports();
  for (const name of ["vase.stl", "Dragon/body.stl", "Dragon/head.stl"]) put(name);
  const imports = { index: { storageMode: "index" }, copy: { storageMode: "copy" } };
  expect(await importFolder(imports.index)).toMatchObject({ imported: 2 });
  expect(await importFolder(imports.index)).toMatchObject({ reused: 2 });
  // The indexed assets have the same content but hold no copy of it, so both units are imported
  // once more. After that the copies keep out both a further copy and a further index.
  expect(await importFolder(imports.copy)).toMatchObject({ imported: 2 });
  expect(await importFolder(imports.copy)).toMatchObject({ reused: 2 });
  expect(await importFolder(imports.index)).toMatchObject({ reused: 2 });
  // With the sources gone, whatever can still be read must be the library's own copy.
  rmSync(folder, { recursive: true });
  const copies = listAssets().filter(({ storageMode }) => storageMode === "copy");
  const found = copies.flatMap((asset) => asset.files.map((entry) => findFileToRead(DIRS, asset, entry)));
  // A path that wasn't found stays in the list as it is, so the comparison fails and shows which
  // one is missing.
  expect(found.map((path) => path && readFileSync(path, "utf8")).sort()).toEqual([
    ...["Dragon/body.stl", "Dragon/head.stl", "vase.stl"],
  ]);
});

test("the user's answers decide about units that the library seems to have", async () => {
  const { put, importFolder } = await startImports();
  put("a.stl");
  put("Dragon/a.stl");
  await importFolder();
  // In this mode one of the two known units is ignored and the other reused. The total leaves out
  // the ignored one.
  expect(await importFolder({ mode: "incremental" })).toMatchObject({ total: 1, ignored: 1, reused: 1 });
  put("Dragon/b.stl");
  const { files } = await importFolder();
  // The loose file is unchanged and matches by content. Dragon has one file more than the asset of
  // that name, so it is left to the user.
  expect(files).toMatchObject([
    { status: "reused", reason: "content_match", dupeOfName: "a" },
    { status: "review", reason: "same_name_different_content", conflicts: [{ match: "name" }] },
  ]);
  // The keys from one receipt are sent with the next request, so a unit has to keep its key from
  // one import to the next.
  const [loose, project] = files.map(({ decisionKey }: { decisionKey: string }) => decisionKey);
  const duplicateDecisions = { [loose]: "keep_both", [project]: "reuse_existing" };
  expect((await importFolder({ duplicateDecisions })).files).toMatchObject([
    { status: "imported" },
    { status: "reused", reason: "user_selected_existing" },
  ]);
});

test("one answer keeps all new content beside its namesakes, but no likely copy, and none that has an answer of its own", async () => {
  const { put, importFolder, importRunStore } = await startImports();
  for (const project of ["Castle", "Dragon", "Tower"]) {
    for (const file of ["a.stl", "b.stl"]) put(`${project}/${file}`, `first ${project} ${file}`);
  }
  await importFolder();
  for (const project of ["Castle", "Tower"]) {
    for (const file of ["a.stl", "b.stl"]) put(`${project}/${file}`, `another ${project} ${file}`);
  }
  // Part has the content of Dragon's first file but isn't Dragon, which makes it a likely copy and
  // not new content.
  put("Part/a.stl", "first Dragon a.stl");
  const outcomes = async (duplicateDecisions: object) => {
    const { files } = await importFolder({ duplicateDecisions });
    const projects: [name: string, { status: string; files: number; decisionKey: string }][] = files.map(
      (file: { name: string }) => [file.name, file],
    );
    return Object.fromEntries(projects);
  };
  const { Castle, Tower } = await outcomes({});
  expect([Castle, Tower]).toMatchObject([
    { status: "review", reason: "same_name_different_content", files: 2 },
    { status: "review", reason: "same_name_different_content", files: 2 },
  ]);
  // The general answer lets Castle in. Tower has an answer of its own, which goes before the
  // general one, and Part stays open because it isn't plainly new.
  const answers = { [ALL_NEW_CONTENT]: "keep_both", [Tower!.decisionKey]: "reuse_existing" };
  expect(await outcomes(answers)).toMatchObject({
    Castle: { status: "imported" },
    Dragon: { status: "reused", reason: "content_match" },
    Part: { status: "review", reason: "primary_fingerprint_conflict" },
    Tower: { status: "reused", reason: "user_selected_existing" },
  });
  // A unit that waits for an answer doesn't keep the run from being completed.
  expect(importRunStore.list({ limit: 1 })).toMatchObject([{ status: "completed", receipt: { review: 1 } }]);
  // Castle's new content is in the library by now, so the same general answer must not bring it in
  // a second time.
  expect(await outcomes(answers)).toMatchObject({ Castle: { status: "reused" }, Part: { status: "review" } });
});

test("a pause holds the import, also one that comes after the last unit", async () => {
  const { importRunStore, put, post, ask, waitForEnd } = await startImports((count) => {
    // The id is set further down, so this relies on the request being answered before the second
    // asset arrives.
    if (count === 2) importRunStore.pause(jobId);
  });
  put("a.stl");
  put("b.stl");
  const { body, headers } = await post();
  const { jobId } = body;
  expect(headers.get("X-Plivora-Import-Plan")).toBe("plivora.import-plan.v1");
  await vi.waitFor(() => expect(importRunStore.get(jobId)).toMatchObject({ status: "paused", processed: 2 }));
  // The run store knows the pause, while the job goes on being reported as running, with both
  // units done. Only after the resume may it end.
  expect((await ask(`GET /api/jobs/${jobId}`)).body).toMatchObject({ status: "running", done: 2 });
  importRunStore.resume(jobId);
  expect(await waitForEnd(jobId)).toMatchObject({ status: "done", imported: 2 });
  expect(importRunStore.get(jobId)).toMatchObject({ status: "completed", remaining: 0 });
});

const cancellations = [
  { when: "before the first unit", cancelAt: 0, imported: 0, collections: 0 },
  { when: "between two units", cancelAt: 1, imported: 1, collections: 1 },
  { when: "while it waits for a file that is still written", cancelAt: 2, imported: 2, collections: 1 },
  { when: "after the last unit", cancelAt: 3, imported: 3, collections: 1 },
];
for (const { when, cancelAt, imported, collections } of cancellations) {
  test(`an import that is cancelled ${when} keeps what it has, and nothing else`, async () => {
    const imports = await startImports((count) => {
      // The count starts at one, so this never cancels for 0; that case is cancelled below, right
      // after the request.
      if (count === cancelAt) imports.folderImportJobs.cancel(jobId);
    });
    const { db, DIRS, folder, importRunStore, events, put, post, waitForEnd, listAssets } = imports;
    for (const name of ["a.stl", "b.stl", "c.stl", "d.unknown"]) put(name);
    if (cancelAt === 2) {
      const now = Date.now();
      vi.spyOn(Date, "now").mockReturnValue(now); // it doesn't go on by itself
      onTestFinished(() => void vi.restoreAllMocks());
      // The clock stands still, so a.stl stays as fresh as it is now. b and c come in first, and
      // the import then waits for a.stl when it is cancelled.
      utimesSync(join(folder, "a.stl"), now / 1000, now / 1000);
    }
    const { jobId } = (await post()).body;
    if (cancelAt === 0) imports.folderImportJobs.cancel(jobId);
    const job = await waitForEnd(jobId);
    // d.unknown is in the receipt but isn't a unit that could be left over. Cancelled after one
    // asset, the run has two remaining and two receipt entries.
    expect(job).toMatchObject({ status: "cancelled", imported, remaining: 3 - imported, receiptTotal: imported + 1 });
    expect(importRunStore.get(jobId)).toMatchObject({ status: "cancelled", remaining: 3 - imported });
    expect([listAssets().length, listVisible(DIRS.downloads).length]).toEqual([imported, imported]);
    expect(db.prepare("SELECT count(*) FROM collections").pluck().get()).toBe(collections);
    expect(events.at(-1)?.[0]).toBe("job.cancelled");
  });
}

test("of two requests for a folder one imports it, and a question to the user lets go of it", async () => {
  const { db, put, post, waitForEnd, listAssets } = await startImports();
  put("a.stl");
  const question = { ambiguityWarning: true, rootHasModelFile: true, genericSubfolders: [] };
  // Neither this question nor the two refusals after it may keep hold of the folder, or the
  // requests further down would find it taken.
  expect((await post({ confirmed: false })).body).toMatchObject(question);
  expect((await post({ collectionId: "gone" })).body).toMatchObject({ code: "COLLECTION_NOT_FOUND" });
  expect((await post({ retryOfRunId: "gone" })).status).toBe(409);
  expect(db.prepare("SELECT count(*) FROM collections").pluck().get()).toBe(0);
  const answers = await Promise.all([post(), post()]);
  // Either request may win, so the answers are sorted with the one that found the import already
  // running last.
  const [first, second] = answers.map(({ body }) => body).sort((one) => (one.alreadyRunning ? 1 : -1));
  // The second request gets the id of the running job, so its caller can follow the same import.
  expect(second).toEqual({ jobId: first.jobId, alreadyRunning: true, totalGroups: 1 });
  await waitForEnd(first.jobId);
  expect(listAssets()).toHaveLength(1);
});

test("the history names a folder that was left out, and why", async () => {
  const { importRunStore, ask } = await startImports();
  const leaveOut = async (more: object) => {
    const { body } = await ask("POST /api/scan-and-import/left-out", { folderPath: "/media/disk/模型 STL", ...more });
    return importRunStore.get(body.runId);
  };
  const items = [{ name: "模型 STL", status: "pending" }];
  // Nothing is scanned, so the folder itself is the one item, named after the last part of its
  // path. Without an error the run counts as cancelled, with one as failed.
  expect(await leaveOut({ collectionId: null })).toMatchObject({ status: "cancelled", items });
  expect(await leaveOut({ error: "No such disk" })).toMatchObject({ status: "failed", error: "No such disk", items });
  // The root has no last part, so its whole path has to serve as the name.
  expect(await leaveOut({ folderPath: "/" })).toMatchObject({ items: [{ name: "/" }] });
});

test("an empty folder ends at once, with a receipt that says so", async () => {
  const { importFolder } = await startImports();
  const job = await importFolder();
  // With no units at all the progress is still 100 percent, so nobody waits for a job that has
  // nothing to do.
  expect(job).toMatchObject({ status: "done", total: 0, ignored: 0, files: [], progress: { percent: 100 } });
  expect(job.receipt.items).toMatchObject([{ itemId: "folder-scan:scan-root:1", reason: "no_importable_files" }]);
});

test("an import that breaks as a whole ends as failed, and the folder can be imported again", async () => {
  const { db, events, importRunStore, put, importFolder } = await startImports();
  put("a.stl");
  // Only an update that stores a receipt is refused, after a.stl has come in. The update that
  // marks the run as failed has no receipt and gets through.
  db.exec(`
    CREATE TRIGGER refuse BEFORE UPDATE ON import_runs WHEN NEW.receipt_json IS NOT NULL
    BEGIN SELECT RAISE(ABORT, 'broken'); END
  `);
  const job = await importFolder();
  // The asset that came in still counts. The breakdown is an entry of its own, so the receipt has
  // two for a single file.
  expect(job).toMatchObject({ status: "failed", error: "broken", imported: 1, failed: 1, receiptTotal: 2 });
  expect(job.files.at(-1)).toMatchObject({ reason: "job_failed", error: "broken" });
  expect(importRunStore.get(job.planId)).toMatchObject({ status: "failed", error: "SqliteError: broken" });
  expect(events.slice(-2).map(([type]) => type)).toEqual(["import.error", "job.completed"]);
  db.exec("DROP TRIGGER refuse");
  // The folder has been let go in spite of the failure, and the asset from the broken run is
  // recognised.
  expect(await importFolder()).toMatchObject({ status: "done", reused: 1 });
});

test("progress is told after the first unit and every twentieth", async () => {
  const { events, put, importFolder } = await startImports();
  for (let number = 0; number < 45; number++) put(`part ${number}.txt`);
  // With this clock stopped, no report can be due because time has passed, and just those that go
  // by the count remain.
  vi.spyOn(performance, "now").mockReturnValue(1_000_000);
  onTestFinished(() => void vi.restoreAllMocks());
  await importFolder();
  const reports = events.filter(([type]) => type === "import.progress");
  // The last five of the 45 units bring no further progress report.
  expect(reports.map(([, payload]) => (payload as { done: number }).done)).toEqual([1, 20, 40]);
});
