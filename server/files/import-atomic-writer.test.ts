import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { createAtomicImportWriter, isPathTaken } from "./import-atomic-writer.ts";

let db: Database.Database;
let folder: string;
beforeEach(() => {
  db = new Database(":memory:");
  db.exec("CREATE TABLE assets (name TEXT)");
  folder = createTestFolder();
});

const addRow = () => void db.prepare("INSERT INTO assets VALUES ('dragon')").run();
const countRows = () => db.prepare("SELECT count(*) FROM assets").pluck().get();
const openWriter = (operationId = "import-1") => createAtomicImportWriter({ db, operationId });
const fail = () => {
  addRow();
  throw new Error("no such table");
};

test("files, folders and rows appear together", async () => {
  const writer = openWriter();
  writeFileSync(writer.stageFile(join(folder, "covers/a.png")), "cover");
  writeFileSync(join(writer.stageDirectory(join(folder, "dragon")), "a.stl"), "mesh");
  expect(readdirSync(folder)).not.toContain("dragon");
  await writer.settle();
  writer.commit(addRow);
  expect(writer.state).toBe("committed");
  expect(readdirSync(folder).sort()).toEqual(["covers", "dragon"]);
  expect(readdirSync(join(folder, "covers"))).toEqual(["a.png"]);
  expect(countRows()).toBe(1);
  expect(() => writer.stageFile(join(folder, "b"))).toThrow("Atomic import writer is committed.");
});

test("nothing is stored before it is on the disk, and a refused commit can follow later", async () => {
  const writer = openWriter();
  writeFileSync(writer.stageFile(join(folder, "a.stl")), "mesh");
  await writer.settle();
  writeFileSync(writer.stageFile(join(folder, "b.stl")), "mesh");
  expect(() => writer.commit(addRow)).toThrow("Atomic import content isn't settled: b.stl");
  expect([writer.state, countRows()]).toEqual(["staging", 0]);
  await writer.settle();
  writer.commit(addRow);
  expect(readdirSync(folder)).toEqual(["a.stl", "b.stl"]);
});

test("a failed database write leaves everything as it was", async () => {
  const path = putFile(join(folder, "cover.png"), "old");
  const writer = openWriter();
  writeFileSync(writer.stageFile(path), "new");
  writeFileSync(writer.stageFile(join(folder, "a.stl")), "mesh");
  writer.stageDirectory(join(folder, "dragon"));
  await writer.settle();
  expect(() => writer.commit(fail)).toThrow("no such table");
  expect(writer.state).toBe("aborted");
  expect(readdirSync(folder)).toEqual(["cover.png"]);
  expect(readFileSync(path, "utf8")).toBe("old");
  expect(countRows()).toBe(0);
});

test("a replaced file is gone only after the commit", async () => {
  const path = putFile(join(folder, "cover.png"), "old");
  const writer = openWriter();
  writeFileSync(writer.stageFile(path), "new");
  await writer.settle();
  writer.commit(addRow);
  expect(readdirSync(folder)).toEqual(["cover.png"]);
  expect(readFileSync(path, "utf8")).toBe("new");
});

test("a file that was staged but never written undoes what came before it", async () => {
  const writer = openWriter();
  writeFileSync(writer.stageFile(join(folder, "a.stl")), "mesh");
  writer.stageFile(join(folder, "b.stl"));
  await writer.settle();
  expect(() => writer.commit(addRow)).toThrow("Atomic import staged file is missing: b.stl");
  expect(readdirSync(folder)).toEqual([]);
  expect(countRows()).toBe(0);
});

test("a folder never replaces another, nor does a file replace a folder", async () => {
  const existing = join(folder, "dragon");
  const writer = openWriter();
  writeFileSync(writer.stageFile(existing), "file");
  writer.stageDirectory(join(folder, "other"));
  putFile(join(existing, "a.stl"));
  await writer.settle();
  expect(() => writer.commit(addRow)).toThrow("Atomic import destination already exists: dragon");
  expect(() => openWriter().stageDirectory(existing)).toThrow("Atomic import destination already exists: dragon");

  const late = openWriter();
  late.stageDirectory(join(folder, "late"));
  mkdirSync(join(folder, "late"));
  await late.settle();
  expect(() => late.commit(addRow)).toThrow("Atomic import destination already exists: late");
  expect(readdirSync(folder).sort()).toEqual(["dragon", "late"]);
  expect(readdirSync(existing)).toEqual(["a.stl"]);
});

test("a destination is staged once, until it is discarded", async () => {
  const path = join(folder, "a.stl");
  const writer = openWriter();
  writeFileSync(writer.stageFile(path), "mesh");
  expect(() => writer.stageFile(path)).toThrow("Atomic import destination was registered twice: a.stl");
  expect([writer.discard(path), writer.discard(path)]).toEqual([true, false]);
  writeFileSync(writer.stageFile(path), "mesh");
  expect(() => writer.commit(undefined as never)).toThrow("Atomic import database write callback is required.");
  expect(writer.state).toBe("staging");
  await writer.settle();
  writer.abort();
  expect([writer.state, readdirSync(folder)]).toEqual(["aborted", []]);
});

test("a name is taken however it is written: the folder may move to a disk that takes both for one", () => {
  const there = putFile(join(folder, "Tür.stl".normalize("NFD")));
  const areTaken = () =>
    ["TÜR.stl", "tür.STL", "tür.3mf", "new/tür.stl"].map((name) => isPathTaken(join(folder, name)));
  expect(areTaken()).toEqual([true, true, false, false]);
  rmSync(there);
  expect(areTaken()).toEqual([false, false, false, false]);
});

test("a name is also taken when its two lower cases differ", () => {
  putFile(join(folder, "Κύβος.stl"));
  expect(isPathTaken(join(folder, "ΚΎΒΟΣ.stl"))).toBe(true);
});

test("a file that has just got its place keeps it, also from names that only look the same", async () => {
  const path = join(folder, "part.stl");
  expect(isPathTaken(path)).toBe(false);
  const writer = openWriter();
  putFile(writer.stageFile(path));
  expect(isPathTaken(join(folder, "PART.stl"))).toBe(true);
  await writer.settle();
  writer.commit(() => {});
  expect(isPathTaken(join(folder, "PART.stl"))).toBe(true);
});

test("names of any length can be staged beside each other, and keep their length", async () => {
  const longest = ["龙".repeat(80), "龙".repeat(79)].map((stem, index) => `${stem}${"x".repeat(11 + index * 3)}.stl`);
  const writer = openWriter("0".repeat(64));
  for (const name of longest) writeFileSync(writer.stageFile(join(folder, name)), name);
  await writer.settle();
  writer.commit(addRow);
  expect(readdirSync(folder).sort()).toEqual([...longest].sort());
});

test("an operation needs a name that a path can hold", () => {
  expect(() => openWriter("../..")).toThrow("Atomic import writer requires an operation id.");
  expect(() => createAtomicImportWriter({ db: undefined as never, operationId: "a" })).toThrow(
    "Atomic import writer requires a SQLite database.",
  );
});
