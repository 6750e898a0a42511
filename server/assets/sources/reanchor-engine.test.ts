import { createHash } from "node:crypto";
import fs, { mkdirSync, readdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { processorSeconds } from "../../../testing/processor-time.ts";
import { replaceCalls } from "../../../testing/system-calls.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { purgeAssets } from "../trash/asset-purge.ts";
import { forceReanchorScan, initReanchorEngine } from "./reanchor-engine.ts";

afterEach(() => void vi.restoreAllMocks());

const file = (localName: string) => ({ name: localName, localName, downloaded: true });
const hashOf = (content: string) => createHash("sha256").update(content).digest("hex");

function openLibrary() {
  vi.spyOn(console, "log").mockReturnValue();
  const library = openAssetLibrary();
  const { db, DIRS } = library;
  const pathOf = (name: string) => join(DIRS.downloads, name);
  return {
    ...library,
    pathOf,
    put: (name: string, content = name) => putFile(pathOf(name), content),
    move(from: string, to: string) {
      mkdirSync(join(pathOf(to), ".."), { recursive: true });
      renameSync(pathOf(from), pathOf(to));
    },
    stateOf(id: string) {
      const row = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ?").get(id)!;
      const names = JSON.parse(row.files!).map(({ localName }: { localName: string }) => localName);
      return {
        state: row.sync_state,
        version: row.version,
        folder: row.folder,
        names,
        seen: row.last_seen_at !== null,
      };
    },
  };
}

test("an asset is orphaned while its file is away", async () => {
  const library = openLibrary();
  const { db, events, move, stateOf } = library;
  library.put("a.stl");
  addAsset(db, { id: "a", files: [file("a.stl")] });
  addAsset(db, { id: "linked", files: [file("a.stl")], sync_state: "hardlinked" });
  addAsset(db, { id: "trashed", files: [file("gone.stl")], deleted: true });
  addAsset(db, { id: "remote", files: [{ name: "gone.stl", localName: "gone.stl", downloaded: false }] });

  await forceReanchorScan(library);
  expect(stateOf("a")).toMatchObject({ state: "ok", version: 1, seen: true });
  expect(stateOf("linked")).toMatchObject({ state: "hardlinked", version: 1, seen: true });
  for (const id of ["trashed", "remote"]) expect(stateOf(id)).toMatchObject({ state: "ok", version: 1, seen: false });

  move("a.stl", "../a.stl");
  await forceReanchorScan(library);
  await forceReanchorScan(library);
  expect(stateOf("a")).toMatchObject({ state: "orphaned", version: 2 });

  move("../a.stl", "a.stl");
  await forceReanchorScan(library);
  expect(stateOf("a")).toMatchObject({ state: "ok", version: 3 });
  expect(events.filter(([, payload]) => (payload as { id: string }).id === "a")).toEqual([
    ["model.orphaned", { id: "a", name: "a" }],
    ["model.reanchored", { id: "a", name: "a", method: "self_healed" }],
  ]);
});

test("the files of an asset from Windows, and their older versions, are found in a renamed folder", async () => {
  const library = openLibrary();
  const { db, put, stateOf } = library;
  addAsset(db, {
    id: "a",
    folder: "kit",
    fileHash: hashOf("the dragon"),
    files: [file("main.stl"), file("sub\\b.stl")],
  });
  db.exec(String.raw`UPDATE model_files SET localName = 'kit\' || localName`);
  db.exec(String.raw`INSERT INTO model_files (modelId, name, localName) VALUES ('a', 'old', 'kit\sub\old.stl')`);
  put("new/main.stl", "the dragon");
  put("new/sub/b.stl");
  put("new/sub/old.stl");
  expect(await forceReanchorScan(library)).toMatchObject({ reanchored: 1 });
  expect(stateOf("a")).toMatchObject({ folder: "new", state: "reanchored" });
  const listRows = db.prepare("SELECT localName FROM model_files ORDER BY localName").pluck();
  expect(listRows.all()).toEqual(["new/main.stl", "new/sub/b.stl", "new/sub/old.stl"]);
});

/** The asset lists main.stl, and more where said; its files are moved before the search. */
const moves = {
  "into a folder": { to: "X/main.stl", found: { folder: "X", names: ["main.stl"] } },
  "into a folder of a folder": { to: "X/Y/main.stl", found: { folder: "X", names: ["Y/main.stl"] } },
  "out of its folder under another name": { folder: "kit", to: "new.stl", found: { folder: null, names: ["new.stl"] } },
  "with its whole folder": {
    folder: "kit",
    more: "b.txt",
    to: "X/main.stl",
    found: { folder: "X", names: ["main.stl", "b.txt"] },
  },
  "without its other file": { folder: "kit", more: "b.txt", to: "X/main.stl", leavesMore: true, found: null },
};
for (const [way, { to, found, ...asset }] of Object.entries<{
  to: string;
  folder?: string;
  more?: string;
  leavesMore?: boolean;
  found: { folder: string | null; names: string[] } | null;
}>(moves)) {
  test(`a file that was moved ${way} is ${found ? "found by its content" : "not enough"}`, async () => {
    const library = openLibrary();
    const { db, events, put, stateOf } = library;
    const { folder, more, leavesMore } = asset;
    const names = ["main.stl", ...(more ? [more] : [])];
    addAsset(db, { id: "a", folder, fileHash: hashOf("the dragon"), files: names.map(file) });
    put(to, "the dragon");
    if (more && !leavesMore) put(join("X", more));

    expect(await forceReanchorScan(library)).toMatchObject({ reanchored: found ? 1 : 0 });
    expect(stateOf("a")).toMatchObject(
      found ? { state: "reanchored", version: 3, ...found } : { state: "orphaned", version: 2 },
    );
    if (found) {
      const payload = { id: "a", name: "a", newPath: to, method: "hash_match" };
      expect(events.at(-1)).toEqual(["model.reanchored", payload]);
    }
    const scan = db.prepare("SELECT dir, reanchored FROM sentinel_scans").get();
    expect(scan).toEqual({ dir: library.DIRS.downloads, reanchored: found ? 1 : 0 });
  });
}

test("what is kept of a saved version never takes the place of a missing file", async () => {
  const library = openLibrary();
  addAsset(library.db, { id: "a", folder: "kit", fileHash: hashOf("the dragon"), files: [file("main.stl")] });
  library.put("kit/versions/0a1b2c3d_v1/main.stl", "the dragon");
  expect(await forceReanchorScan(library)).toMatchObject({ reanchored: 0 });
});

test("the rows of an asset's files and of their older versions follow it", async () => {
  const library = openLibrary();
  const { db, put, move, stateOf } = library;
  addAsset(db, { id: "a", folder: "kit", fileHash: hashOf("new"), files: [file("v2.stl")] }, { isMirrored: false });
  const addRow = db.prepare("INSERT INTO model_files (modelId, name, localName, downloaded) VALUES ('a', 'a', ?, 1)");
  for (const [name, content] of Object.entries({ "v1.stl": "old", "v2.stl": "new" })) {
    put(join("kit", name), content);
    addRow.run(join("kit", name));
  }
  move("kit", "X");
  move("X/v2.stl", "X/renamed.stl");

  await forceReanchorScan(library);
  expect(stateOf("a")).toMatchObject({ folder: "X", names: ["renamed.stl"] });
  const localNames = db.prepare("SELECT localName FROM model_files ORDER BY rowid").pluck().all();
  expect(localNames).toEqual([join("X", "v1.stl"), join("X", "renamed.stl")]);
});

test("what another asset lists is never taken", async () => {
  const library = openLibrary();
  const { db, put, stateOf } = library;
  const fileHash = hashOf("same");
  for (const name of ["1.stl", "2.stl", "3_v1.stl", "4.stl", "5/cover.png"]) put(name, "same");
  addAsset(db, { id: "live", files: [file("1.stl")] });
  addAsset(db, { id: "trashed", files: [file("2.stl")], deleted: true });
  db.prepare(
    "INSERT INTO model_files (modelId, name, localName, downloaded) VALUES ('live', '3', '3_v1.stl', 1)",
  ).run();
  addAsset(db, { id: "covered", folder: "5", cover: "cover.png" });
  for (const id of ["first", "second"]) addAsset(db, { id, fileHash, files: [file(`${id}.stl`)] });

  await forceReanchorScan(library);
  expect(stateOf("first")).toMatchObject({ state: "reanchored", names: ["4.stl"] });
  expect(stateOf("second")).toMatchObject({ state: "orphaned", names: ["second.stl"] });

  put("6.stl", "same");
  await forceReanchorScan(library);
  expect(stateOf("second")).toMatchObject({ state: "reanchored", names: ["6.stl"] });
});

test("an asset indexed in place keeps the user's folder", async () => {
  const library = openLibrary();
  const folder = createTestFolder();
  const fileHash = hashOf("same");
  addAsset(library.db, {
    id: "a",
    folder,
    storageMode: "index",
    fileHash,
    files: [{ name: "own.stl" }, file("added.stl")],
  });
  library.put("X/added.stl", "same");

  await forceReanchorScan(library);
  expect(library.stateOf("a")).toMatchObject({ state: "orphaned", folder });
});

/** Where the folder is at each look at the disk between the search that found it and the purge. */
const journeys = {
  "at once": [],
  "after it was away": ["../X"],
  "after it was away and back again": ["../X", "X"],
};
for (const [moment, journey] of Object.entries(journeys)) {
  test(`a folder in which an asset was found stays when the asset is purged ${moment}`, async () => {
    const library = openLibrary();
    const { db, put, move, pathOf } = library;
    addAsset(db, { id: "a", fileHash: hashOf("a"), files: [file("a.stl")] });
    put("X/a.stl", "a");
    put("X/stray.txt");
    await forceReanchorScan(library);
    let place = "X";
    for (const next of journey) {
      move(place, next);
      place = next;
      await forceReanchorScan(library);
    }
    if (place !== "X") move(place, "X");
    db.exec("UPDATE models SET deleted = 1");
    await purgeAssets(library, ["a"]);
    expect(readdirSync(pathOf("X"))).toEqual(["stray.txt"]);
  });
}

test("a reorganised library is found again while requests are answered", async () => {
  const library = openLibrary();
  const { db, put } = library;
  const ids = Array.from({ length: 400 }, (_, index) => `a${index}`);
  for (const id of ids) {
    addAsset(db, { id, fileHash: hashOf(id), files: [file(`${id}.stl`)] });
    put(`shelf ${id.at(-1)}/${id}.stl`, id);
  }
  const countFound = db.prepare("SELECT COUNT(*) FROM models WHERE sync_state = 'reanchored'").pluck();

  const stop = initReanchorEngine(library);
  let mostWorkInTurn = 0;
  const work = await processorSeconds(async () => {
    while (countFound.get() !== ids.length) {
      mostWorkInTurn = Math.max(mostWorkInTurn, await processorSeconds(nextTurn));
    }
  });
  stop();
  // A search that keeps the event loop to itself makes everybody wait for nearly all of it.
  expect(mostWorkInTurn).toBeLessThan(work / 2);
});

/** Has the disk take its time for these paths. Answers how often others had their turn meanwhile; they use the first. */
function slowDown(paths: ReadonlySet<string>, useFirstTurn: () => void): () => number {
  let turns = 0;
  const takeTurn = () => {
    if (turns++ === 0) useFirstTurn();
  };
  const { existsSync } = fs;
  replaceCalls(fs, {
    existsSync(path: string) {
      if (paths.has(path)) {
        setImmediate(takeTurn);
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10);
      }
      return existsSync(path);
    },
  });
  return () => turns;
}

test("a project on a slow disk keeps nobody waiting, and may lose a file while it is checked", async () => {
  const library = openLibrary();
  const { db, events } = library;
  const names = Array.from({ length: 20 }, (_, index) => `${index}.stl`);
  const paths = new Set(names.map((name) => library.put(name)));
  addAsset(db, { id: "a", files: [...names, "deleted.stl"].map(file) });
  const countTurns = slowDown(paths, () => {
    db.prepare("UPDATE models SET files = ?").run(JSON.stringify(names.map(file)));
  });
  await forceReanchorScan(library);
  expect(countTurns()).toBeGreaterThanOrEqual(names.length - 1);
  expect(events).toEqual([]);
});

test("a large project that was moved on a slow disk keeps nobody waiting, and may be changed while it is looked for", async () => {
  const library = openLibrary();
  const { db, stateOf } = library;
  const names = Array.from({ length: 20 }, (_, index) => `${index}.stl`);
  const paths = new Set(names.map((name) => library.put(join("moved", name))));
  addAsset(db, { id: "a", folder: "kit", fileHash: hashOf(join("moved", "0.stl")), files: names.map(file) });
  const countTurns = slowDown(paths, () => {
    db.prepare("UPDATE models SET files = ?").run(JSON.stringify(names.slice(1).map(file)));
  });
  await forceReanchorScan(library);
  expect(countTurns()).toBeGreaterThanOrEqual(names.length - 1);
  expect(stateOf("a")).toMatchObject({ state: "orphaned", folder: "kit", names: names.slice(1) });
});

test("nothing counts as missing while the whole disk is unplugged", async () => {
  const library = openLibrary();
  const { db, DIRS, events } = library;
  library.put("a.stl");
  addAsset(db, { id: "a", files: [file("a.stl")] });
  renameSync(DIRS.downloads, `${DIRS.downloads} elsewhere`);
  await forceReanchorScan(library);
  expect([library.stateOf("a").version, events]).toEqual([1, []]);
});

test("the engine stops in the middle of its work", async () => {
  const library = openLibrary();
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  for (const id of ["a", "b"]) addAsset(library.db, { id, files: [file("gone.stl")] });
  await new Promise<void>((resolve) => {
    const stop = initReanchorEngine({
      ...library,
      emitEvent() {
        stop();
        library.db.close();
        resolve();
      },
    });
  });
  await new Promise(setImmediate);
  expect(warn).not.toHaveBeenCalled();
});
