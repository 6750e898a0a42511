import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, expect, test } from "vitest";
import { createTestFolder } from "../../testing/folders.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { vacuumBackup } from "./sqlite-filename.ts";

let destination: string;

beforeEach(() => {
  destination = join(createTestFolder(), "it's a copy.db");
});

test("a compact copy finds the same assets by their text, also behind the gap of a deleted one", () => {
  const db = openTestLibrary();
  db.exec("INSERT INTO models (id, name) VALUES ('a', 'Gear'), ('b', 'Wheel'); DELETE FROM models WHERE id = 'a'");
  vacuumBackup(db, destination);
  const copy = new Database(destination, { readonly: true });
  const found = copy.prepare(`
    SELECT id FROM models WHERE rowid IN (SELECT rowid FROM models_fts WHERE models_fts MATCH '"wheel"')
  `);
  expect(found.pluck().all()).toEqual(["b"]);
  copy.close();
});

test("an existing file is never replaced", () => {
  writeFileSync(destination, "an earlier one");
  expect(() => vacuumBackup(openTestLibrary(), destination)).toThrow("EEXIST");
  expect(readFileSync(destination, "utf8")).toBe("an earlier one");
});

test("a copy that fails leaves no file", () => {
  const db = openTestLibrary();
  db.exec("BEGIN");
  expect(() => vacuumBackup(db, destination)).toThrow("cannot VACUUM from within a transaction");
  expect(existsSync(destination)).toBe(false);
});
