import { execFileSync } from "node:child_process";
import fs, { existsSync, mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, createTestFolder, putFile } from "../../testing/folders.ts";
import { replaceCalls } from "../../testing/system-calls.ts";
import { checkRemoval, metadataPath, ownedPath, removeOwnedPath } from "./owned-path-operations.ts";

const REFUSED = { code: "OWNED_PATH_REFUSED", statusCode: 400 };

test("a plain relative name is owned, whether it exists or not", () => {
  const root = createTestFolder();
  expect(ownedPath(root, "new/part.stl")).toBe(join(root, "new/part.stl"));
});

for (const name of ["", ".", "..", "a/../../b", "a\\..\\b", "/etc", "\\share", "C:\\x", "a:b", "a\0b", null]) {
  test(`the name ${JSON.stringify(name)} is refused`, () => {
    expect(() => ownedPath("/library", name)).toThrow(expect.objectContaining(REFUSED));
  });
}

test("no link is allowed on the way: not the name, nor a folder above it, nor the root", () => {
  const folder = createTestFolder();
  putFile(join(folder, "real/parts/a.stl"));
  symlinkSync(join(folder, "real"), join(folder, "linked"));
  symlinkSync(join(folder, "real/parts"), join(folder, "real/shortcut"));
  for (const [root, name] of [
    ["real", "shortcut"],
    ["real", "shortcut/a.stl"],
    ["linked", "parts"],
    ["linked/parts", "a.stl"],
  ]) {
    expect(() => ownedPath(join(folder, root!), name), `${root} ${name}`).toThrow(expect.objectContaining(REFUSED));
  }
});

const obstacles: Record<string, (folder: string) => void> = {
  "a link": (folder) => symlinkSync("/etc", join(folder, "link")),
  "a pipe": (folder) => void execFileSync("mkfifo", [join(folder, "pipe")]),
  "folders deeper than 64 levels": (folder) =>
    void mkdirSync(join(folder, ...Array(65).fill("d")), { recursive: true }),
};
for (const [obstacle, create] of Object.entries(obstacles)) {
  test(`a folder that holds ${obstacle} isn't removed, not even in part`, () => {
    const root = createTestFolder();
    const file = putFile(join(root, "asset/a.stl"));
    create(join(root, "asset"));
    expect(() => removeOwnedPath(root, "asset", true)).toThrow(expect.objectContaining(REFUSED));
    expect(existsSync(file)).toBe(true);
  });
}

test("a folder may be removed however many files it has", () => {
  const root = createTestFolder();
  mkdirSync(join(root, "asset"));
  const names = Array.from({ length: 100_001 }, (_, index) => `${index}.stl`);
  replaceCalls(fs, { readdirSync: () => names }); // to make them would take long
  expect(() => checkRemoval(root, "asset", true)).not.toThrow();
});

test("a sidecar is named by an id that every file system takes", () => {
  const { dirs } = createLibraryFolder();
  expect(metadataPath(dirs, "console")).toBe(join(dirs.metadata, "console.json"));
  for (const id of ["con", "NUL.txt", "com1", "a/b", "a\u0001", 'a"', "", 7]) {
    expect(() => metadataPath(dirs, id), String(id)).toThrow("INVALID_METADATA_ID");
  }
});
