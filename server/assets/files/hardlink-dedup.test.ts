import fs, { existsSync, readdirSync, readFileSync, statSync, utimesSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { hasFoundFolder } from "../places/found-folder.ts";
import { estimateDeduplicationSavings, hardlinkDuplicates } from "./hardlink-dedup.ts";
import { saveText } from "./text-save.ts";

beforeEach(() => {
  vi.spyOn(console, "log").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
  syncBuiltinESMExports();
});

/** A library in which "b" and whatever else is named are duplicates of "a", each with a text of its own. */
function openLibrary(texts: Record<string, string>) {
  const library = openAssetLibrary();
  const { db, DIRS } = library;
  const pathOf = (id: string) => join(DIRS.downloads, id, "notes.txt");
  for (const [id, text] of Object.entries(texts)) {
    putFile(pathOf(id), text);
    const files = [{ name: "notes.txt", localName: "notes.txt", downloaded: true }];
    addAsset(db, { id, name: `Asset ${id}`, folder: id, files, fileHash: "same" });
    if (id !== "a") relate("a", id);
  }
  return {
    ...library,
    pathOf,
    relate,
    fold: (options = {}) =>
      hardlinkDuplicates({ db, downloadsDir: DIRS.downloads, emitEvent: library.emitEvent, ...options }),
    estimate: () => estimateDeduplicationSavings({ db, downloadsDir: DIRS.downloads }),
    rowOf: (id: string) =>
      db.prepare<[string], ModelRow & { hardlink_target: string }>("SELECT * FROM models WHERE id = ?").get(id)!,
    isOneFile: (one: string, other: string) => statSync(pathOf(one)).ino === statSync(pathOf(other)).ino,
  };

  function relate(from: string, to: string) {
    db.prepare("INSERT INTO asset_edges VALUES (?, ?, 'duplicate_of', 1, NULL, NULL)").run(from, to);
  }
}

test("duplicates share one file until one of them is edited", async () => {
  const library = openLibrary({ a: "text", b: "text" });
  const { pathOf } = library;
  expect(library.estimate()).toEqual({ duplicateCount: 1, savingsBytes: 4 });

  expect(await library.fold()).toEqual({ linked: 1, skipped: 0, errors: 0 });
  expect(library.isOneFile("a", "b")).toBe(true);
  expect(readdirSync(join(pathOf("b"), ".."))).toEqual(["notes.txt"]);
  expect(library.rowOf("b")).toMatchObject({ sync_state: "hardlinked", hardlink_target: pathOf("a"), version: 2 });
  const payload = { id: "b", name: "Asset b", canonicalId: "a", canonicalPath: pathOf("a"), savedBytes: 4 };
  expect(library.events).toEqual([["model.hardlinked", payload]]);
  expect(await library.fold()).toEqual({ linked: 0, skipped: 0, errors: 0 });
  expect(library.estimate()).toEqual({ duplicateCount: 0, savingsBytes: 0 });

  await saveText(library, library.getModelById("b")!, { relPath: "b/notes.txt", content: "edited" });
  expect([readFileSync(pathOf("a"), "utf8"), readFileSync(pathOf("b"), "utf8")]).toEqual(["text", "edited"]);
});

test("equal fingerprints fold nothing whose content differs", async () => {
  const library = openLibrary({ a: "text", b: "Text", c: "longer text", d: "text" });
  expect(await library.fold()).toEqual({ linked: 1, skipped: 2, errors: 0 });
  expect(["b", "c", "d"].map((id) => readFileSync(library.pathOf(id), "utf8"))).toEqual([
    "Text",
    "longer text",
    "text",
  ]);
});

test("a file that is written to while it is compared stays as it is", async () => {
  const library = openLibrary({ a: "text", b: "text" });
  const folding = library.fold();
  utimesSync(library.pathOf("b"), new Date(), new Date(0));
  expect(await folding).toEqual({ linked: 0, skipped: 1, errors: 0 });
  expect(library.isOneFile("a", "b")).toBe(false);
});

test("a dry run only tells what would be linked", async () => {
  const library = openLibrary({ a: "text", b: "text" });
  expect(await library.fold({ dryRun: true })).toEqual({ linked: 1, skipped: 0, errors: 0 });
  expect(library.isOneFile("a", "b")).toBe(false);
  expect(library.rowOf("b")).toMatchObject({ sync_state: "ok", version: 1 });
  expect(library.events).toEqual([]);
});

test("what shares a file already is only noted", async () => {
  const library = openLibrary({ a: "text", b: "text" });
  fs.rmSync(library.pathOf("b"));
  fs.linkSync(library.pathOf("a"), library.pathOf("b"));
  expect(await library.fold()).toEqual({ linked: 0, skipped: 1, errors: 0 });
  expect(library.rowOf("b")).toMatchObject({ sync_state: "hardlinked", version: 1 });
  expect(library.events).toEqual([]);
});

test("a model that is indexed in place is folded by its converted copy, and the run goes on behind it", async () => {
  const library = openLibrary({ a: "mesh", z: "mesh" });
  const { db, DIRS } = library;
  const folder = createTestFolder();
  const source = putFile(join(folder, "part.step"), "mesh");
  const copy = putFile(join(DIRS.downloads, "part.stl"), "mesh");
  const files = [
    { name: "part.step", localName: "part.step", downloaded: false },
    { name: "part.stl", localName: "part.stl", downloaded: true },
  ];
  addAsset(db, { id: "indexed", folder, files });
  db.exec("DELETE FROM asset_edges");
  library.relate("a", "indexed");
  library.relate("a", "z");

  expect(await library.fold()).toEqual({ linked: 2, skipped: 0, errors: 0 });
  expect(statSync(copy).ino).toBe(statSync(library.pathOf("a")).ino);
  expect(statSync(source).nlink).toBe(1);
});

test("a missing canonical file skips its group once; what is in the trash or away isn't looked at", async () => {
  const library = openLibrary({ a: "text", b: "text", c: "text", trashed: "text", away: "text" });
  library.db.exec(`
    UPDATE models SET deleted = 1 WHERE id = 'trashed';
    UPDATE models SET sync_state = 'orphaned' WHERE id = 'away';
  `);
  expect(library.estimate()).toEqual({ duplicateCount: 2, savingsBytes: 8 });
  fs.rmSync(library.pathOf("a"));
  expect(await library.fold()).toEqual({ linked: 0, skipped: 1, errors: 0 });
});

test("an asset whose folder was found keeps the mark that protects that folder", async () => {
  const library = openLibrary({ a: "text", b: "text" });
  library.db.exec("UPDATE models SET sync_state = 'reanchored' WHERE id = 'b'");
  await library.fold();
  expect(library.rowOf("b").sync_state).toBe("hardlinked");
  expect(hasFoundFolder(library.rowOf("b"))).toBe(true);
});

const failures = [
  { call: "linkSync", code: "EXDEV", errors: 0, warning: '[HardlinkDedup] EXDEV: cross-fs, skipping "Asset b"' },
  { call: "renameSync", code: "EPERM", errors: 1, warning: '[HardlinkDedup] Error "Asset b": refused' },
] as const;
for (const { call, code, errors, warning } of failures) {
  test(`${code} of ${call} leaves the duplicate as it was`, async () => {
    const library = openLibrary({ a: "text", b: "text" });
    vi.spyOn(fs, call).mockImplementation(() => {
      throw Object.assign(new Error("refused"), { code });
    });
    syncBuiltinESMExports();
    expect(await library.fold()).toEqual({ linked: 0, skipped: 1, errors });
    expect(vi.mocked(console.warn).mock.calls.map((words) => words.join(" "))).toEqual([warning]);
    expect(readdirSync(join(library.pathOf("b"), ".."))).toEqual(["notes.txt"]);
    expect(existsSync(library.pathOf("b")) && library.isOneFile("a", "b")).toBe(false);
    expect(library.rowOf("b")).toMatchObject({ sync_state: "ok", version: 1 });
  });
}
