/*
 * Fills a library with rows and files, runs one repair on it and checks what the rows, the folders
 * and the console hold afterwards. Each test opens a library of its own with `openLibrary`, which
 * also catches the printed lines, so that counts and warnings can be compared. Most tests call
 * their repair directly; one goes through `scheduleLibraryRepairs` and its delay. Rows that must
 * stay as they are stand beside those to be repaired, so a repair that takes too much fails as
 * well.
 */
import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join, relative } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { zip } from "../../../testing/samples.ts";
import { hashFileSHA256 } from "../../files/local-file-identity.ts";
import { sourcePathHash } from "../../files/source-path-hash.ts";
import { backfillContentHashes, repairMissingCovers, scheduleLibraryRepairs } from "./library-repairs.ts";
import { renewSidecars } from "./outdated-sidecars.ts";
import { makeWaitingCovers } from "./waiting-covers.ts";

// Without this the console would stay mute, and the spies of one test would reach into the next.
afterEach(() => void vi.restoreAllMocks());

/** An empty library, and what is printed from then on. */
function openLibrary() {
  const library = openAssetLibrary();
  const printed: unknown[][] = [];
  // The spies come after the library is open, so what opening prints isn't counted. Each call is
  // kept as the list of its arguments, hence the nested arrays in the expectations.
  for (const method of ["log", "warn"] as const) {
    vi.spyOn(console, method).mockImplementation((...texts) => void printed.push(texts));
  }
  return { ...library, printed };
}

/**
 * The local name is relative to the asset's folder: `file("a.JPG")` in the folder `local` stands
 * for `local/a.JPG`.
 */
const file = (localName: string) => ({ name: localName, localName, downloaded: true });

test("assets without a cover get a picture that they hold", async () => {
  const library = openLibrary();
  const { db, DIRS, printed } = library;
  const elsewhere = createTestFolder();
  // The junk entry comes first in the archive and in the file list, so taking simply the first
  // name that ends like a picture would give the wrong content.
  const archive = putFile(join(elsewhere, "kit.zip"), zip({ "__MACOSX/._p.png": "junk", "p.png": "archived" }));
  const members = ["__MACOSX/._p.png", "p.png"].map((name) => ({ name, archivePath: `${archive}::${name}` }));
  // Each file holds its own name, so a cover's content tells later which file it was made from.
  const put = (name: string) => putFile(join(DIRS.downloads, name), name);
  for (const name of ["local/a.JPG", "junk/._a.jpg", "own/cover.png", "own/cover.webp"]) put(name);
  addAsset(db, { id: "local", folder: "local", files: [file("a.stl"), file("a.JPG")] });
  addAsset(db, { id: "junk", folder: "junk", files: [file("._a.jpg"), ...members] });
  addAsset(db, { id: "new", folder: "new", files: members });
  // `cover.webp` is listed first and becomes the cover, but the folder has a `cover.png` already.
  // That one must not be overwritten, so the new cover goes to the covers folder as `own.png`.
  addAsset(db, { id: "own", folder: "own", files: [file("cover.webp"), file("cover.png")] });
  // The folder of an asset that is only indexed belongs to the user: its cover goes to the covers
  // folder, and nothing may be written beside the archive.
  addAsset(db, { id: "in-place", folder: elsewhere, storageMode: "index", files: members });
  addAsset(db, {
    id: "gone",
    folder: "gone",
    files: [file("a.jpg"), { name: "a.jpg", archivePath: "/gone.zip::a.jpg" }],
  });
  // Its picture exists, but without a folder the asset doesn't meet the repair's condition.
  addAsset(db, { id: "loose", files: [file("local/a.JPG")] });
  addAsset(db, { id: "trashed", folder: "local", files: [file("a.JPG")], deleted: true });

  await repairMissingCovers(library);
  expect(Object.fromEntries(db.prepare("SELECT id, cover FROM models").raw().all() as [string, string][])).toEqual({
    ...{ local: "cover.png", junk: "cover.png", new: "cover.png", own: "own.png", "in-place": "in-place.png" },
    ...{ gone: null, loose: null, trashed: null },
  });
  const contents = { "local/cover.png": "local/a.JPG", "junk/cover.png": "archived", "own/cover.png": "own/cover.png" };
  for (const [name, content] of Object.entries(contents)) {
    expect(readFileSync(join(DIRS.downloads, name), "utf8"), name).toBe(content);
  }
  expect(readFileSync(join(DIRS.covers, "own.png"), "utf8")).toBe("own/cover.webp");
  expect(readdirSync(elsewhere)).toEqual(["kit.zip"]);
  // The five are local, junk, new, own and in-place.
  expect(printed).toEqual([["[封面] 已自动生成 5 个封面"]]);

  // The second run still visits `gone`, finds nothing again and counts nothing, so no further line
  // is printed.
  await repairMissingCovers(library);
  expect(printed).toHaveLength(1);
});

test("covers that still wait are made of the main files, one after the other", async () => {
  const { db, DIRS, schedulePreview, ...library } = openLibrary();
  const put = (name: string) => putFile(join(DIRS.downloads, name), name);
  for (const name of ["vase/photo.png", "vase/vase.stl", "done.stl", "own.stl", "trashed.stl", "b.stl"]) put(name);
  const waiting = { preview_status: "pending" };
  // The photo is listed first, yet the preview has to be made of the model.
  addAsset(db, { id: "vase", folder: "vase", files: [file("photo.png"), file("vase.stl")], ...waiting });
  addAsset(db, { id: "gone", files: [file("gone.stl")], ...waiting });
  addAsset(db, { id: "empty", ...waiting });
  addAsset(db, { id: "done", files: [file("done.stl")], preview_status: "failed" });
  // This cover's file doesn't exist either, but its name isn't that of a generated preview, so
  // nothing may be made in its place.
  addAsset(db, { id: "own", files: [file("own.stl")], cover: "own.png", ...waiting });
  addAsset(db, { id: "trashed", files: [file("trashed.stl")], deleted: true, ...waiting });
  addAsset(db, { id: "b", files: [file("b.stl")], ...waiting });
  // Both have a generated cover by name. Only `shown` gets the file too, so only `lost` is made
  // again.
  for (const id of ["shown", "lost"]) addAsset(db, { id, files: [file("done.stl")], cover: `${id}_preview.png` });
  putFile(join(DIRS.covers, "shown_preview.png")); // the other one was taken back by a power failure
  const steps: string[] = [];
  // The pause between the two notes lets a second preview start if the repair doesn't wait. Then
  // `b b.stl` would come before `vase is done`.
  const slowly = async ({ modelId, filePath }: Parameters<typeof schedulePreview>[0]) => {
    steps.push(`${modelId} ${relative(DIRS.downloads, filePath)}`);
    await nextTurn();
    steps.push(`${modelId} is done`);
  };
  await makeWaitingCovers({ ...library, db, DIRS, schedulePreview: slowly });
  expect(steps).toEqual([
    `vase ${join("vase", "vase.stl")}`,
    "vase is done",
    "b b.stl",
    "b is done",
    "lost done.stl",
    "lost is done",
  ]);
});

test("after a start, assets that came from a release without analyses get theirs", async () => {
  const library = openLibrary();
  const { db, DIRS } = library;
  putFile(join(DIRS.downloads, "old.stl"));
  addAsset(db, { id: "old", files: [file("old.stl")] });
  // Only `setTimeout` is faked, and before the repairs are scheduled, so that their delay is
  // caught while `setImmediate` goes on working.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const stop = scheduleLibraryRepairs(library);
  // This only starts the chain of repairs; it doesn't wait for its end. The rest runs on real
  // timers.
  vi.runAllTimers();
  vi.useRealTimers();
  const queued = () => db.prepare("SELECT modelId FROM job_queue").pluck().all();
  // The job is queued after other asynchronous repairs, so it is polled for, with a generous limit
  // of five minutes for slow machines.
  await vi.waitFor(() => expect(queued()).toEqual(["old"]), { timeout: 300_000 });
  // Ends what is left of the chain, which would otherwise go on after the test.
  stop();
});

test("sidecars that are missing, damaged or behind are written anew, and newer ones stay", async () => {
  const library = openLibrary();
  const { db, DIRS, writeMetadata } = library;
  // The versions that the sidecars are written with. The rows are all set to 3 afterwards, so 2 is
  // behind and 4 is newer.
  const sidecars = { behind: 2, newer: 4, current: 3, damaged: 3, missing: 3, trashed: 2 };
  const pathOf = (id: string) => join(DIRS.metadata, `${id}.json`);
  for (const [id, version] of Object.entries(sidecars)) {
    addAsset(db, { id, version, deleted: id === "trashed", notes: "old" });
    writeMetadata({ id });
  }
  // Changes the rows without writing sidecars. From here on, the notes in a sidecar tell whether
  // it was written again: `current` keeps its old ones because its version is equal.
  db.exec("UPDATE models SET version = 3, notes = 'new'");
  // The first 100 bytes are no complete JSON, as after a write that was cut short.
  putFile(pathOf("damaged"), readFileSync(pathOf("damaged")).subarray(0, 100));
  rmSync(pathOf("missing"));
  await renewSidecars(library);
  const notes = Object.keys(sidecars).map((id) => [id, JSON.parse(readFileSync(pathOf(id), "utf8")).notes]);
  // The trashed asset is renewed too, as this repair leaves out no row.
  expect(Object.fromEntries(notes)).toEqual({
    ...{ behind: "new", newer: "old", current: "old", damaged: "new", missing: "new", trashed: "new" },
  });
});

test("assets from an archive get the hashes that they lack", async () => {
  const library = openLibrary();
  const { db, printed } = library;
  const folder = createTestFolder();
  const archive = putFile(join(folder, "kit (1).zip"));
  // The first entry has no archive path, so the repair has to look further down the list.
  const filesOf = (path: string) => [file("a.stl"), { name: "a", archivePath: `${path}::a` }];
  addAsset(db, { id: "bare", files: filesOf(archive) });
  addAsset(db, { id: "half", files: filesOf(archive), fileHash: "old" });
  // A folder exists but can't be hashed as a file: the old content hash stays, while the hash of
  // the path is still filled in.
  addAsset(db, { id: "unreadable", files: filesOf(folder), fileHash: "old" });
  addAsset(db, { id: "gone", files: filesOf(join(folder, "gone.zip")), fileHash: "old" });
  addAsset(db, { id: "plain", files: [file("a.stl")] });

  await backfillContentHashes(library);
  const sourceHash = sourcePathHash(archive);
  expect(db.prepare("SELECT id, fileHash, sourceHash FROM models").all()).toEqual([
    { id: "bare", fileHash: hashFileSHA256(archive), sourceHash },
    { id: "half", fileHash: hashFileSHA256(archive), sourceHash },
    { id: "unreadable", fileHash: "old", sourceHash: sourcePathHash(folder) },
    { id: "gone", fileHash: "old", sourceHash: null },
    { id: "plain", fileHash: null, sourceHash: null },
  ]);
  // Bare, half and unreadable count, the last one although only its source hash is new. `gone` is
  // passed over because its archive doesn't exist.
  expect(printed).toEqual([["[去重] 已回填 3 个模型的内容哈希"]]);
});

test("a file list that can't be read ends a repair with a warning", async () => {
  const library = openLibrary();
  addAsset(library.db, { id: "a", folder: "a" });
  // `x` is no JSON, so parsing throws in both repairs. They must end with a warning instead of
  // rejecting, or the repairs scheduled after them would not run.
  library.db.exec("UPDATE models SET files = 'x'");
  await repairMissingCovers(library);
  await backfillContentHashes(library);
  expect(library.printed).toEqual([
    ["[封面] 自动生成失败:", expect.any(String)],
    ["[去重] 哈希回填失败:", expect.any(String)],
  ]);
});
