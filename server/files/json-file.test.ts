import { linkSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createTestFolder, putFile, putOldFile } from "../../testing/folders.ts";
import { readJsonFile, writeJsonFile } from "./json-file.ts";

test("a written value is read again, and nothing else is left in the folder", () => {
  const folder = createTestFolder();
  const path = join(folder, "secrets.json");
  writeJsonFile(path, { theme: "dark" });
  writeJsonFile(path, { theme: "light" }, { mode: 0o600 });
  expect(readJsonFile(path)).toEqual({ theme: "light" });
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(readdirSync(folder)).toEqual(["secrets.json"]);
});

test("a missing file has no value; a damaged one is kept under another name before it is written anew", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const folder = createTestFolder();
  const path = join(folder, "config.json");
  expect(readJsonFile(path)).toBeUndefined();
  for (const damaged of ['{"proxy": "http://fir', ""]) {
    putFile(path, damaged);
    expect(() => readJsonFile(path), "an editor may be saving it").toThrow("still writing");
    putOldFile(path, damaged);
    expect(readJsonFile(path)).toBeUndefined();
    writeJsonFile(path, {});
  }
  const kept = readdirSync(folder).filter((name) => name.includes(".unreadable-"));
  expect(kept.map((name) => readFileSync(join(folder, name), "utf8")).sort()).toEqual(["", '{"proxy": "http://fir']);
  warn.mockRestore();
});

test("a file that can't be written keeps its old content and leaves no temporary one", () => {
  const folder = createTestFolder();
  putFile(join(folder, "config.json/a-folder-in-the-way"));
  expect(() => writeJsonFile(join(folder, "config.json"), {})).toThrow();
  expect(readdirSync(folder)).toEqual(["config.json"]);
});

test("another name of the same file keeps the old text", () => {
  const folder = createTestFolder();
  const path = putFile(join(folder, "a.json"), "1");
  linkSync(path, join(folder, "twin.json"));
  writeJsonFile(path, 2);
  expect(readJsonFile(join(folder, "twin.json"))).toBe(1);
});
