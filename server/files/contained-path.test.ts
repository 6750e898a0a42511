import { realpathSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { processorSeconds } from "../../testing/processor-time.ts";
import { containedPath, isReallyWithin, safeJoin } from "./contained-path.ts";

const refusals = {
  "": "Empty path",
  ".": "Path traversal detected",
  "../x": "Path traversal detected",
  "/etc": "Path traversal detected",
};
for (const [name, message] of Object.entries(refusals)) {
  test(`the name "${name}" is refused below a folder`, () => {
    expect(() => safeJoin("/library", name)).toThrow(message);
  });
}

test("a folder whose name only begins like the root's lies outside", () => {
  expect(() => safeJoin("/library", "../library-old/a.stl")).toThrow();
  expect(safeJoin("/library", "parts/../a.stl")).toBe("/library/a.stl");
});

test("a link counts as the place that it leads to, also before anything is there", () => {
  const folder = createTestFolder();
  const library = join(folder, "library");
  const inside = putFile(join(library, "parts/a.stl"));
  const outside = putFile(join(folder, "private/key"));
  symlinkSync(join(folder, "private"), join(library, "out"));
  symlinkSync(join(folder, "not-there-yet"), join(library, "dangling"));
  symlinkSync(join(library, "parts"), join(library, "shortcut"));
  symlinkSync(join(library, "circle"), join(library, "circle"));

  expect(containedPath(library, "shortcut/a.stl")).toBe(join(library, "shortcut/a.stl"));
  expect(containedPath(library, "new/folder/b.stl")).toBe(join(library, "new/folder/b.stl"));
  for (const name of ["out/key", "out/new-file", "dangling", "circle/a.stl"]) {
    expect(() => containedPath(library, name), name).toThrow("Path traversal detected");
  }
  expect(isReallyWithin(library, inside)).toBe(true);
  expect(isReallyWithin(library, outside)).toBe(false);
});

test("a library that is itself reached through a link keeps its files", () => {
  const folder = createTestFolder();
  putFile(join(folder, "disk/a.stl"));
  symlinkSync(join(folder, "disk"), join(folder, "library"));
  expect(containedPath(join(folder, "library"), "a.stl")).toBe(join(folder, "library/a.stl"));
});

test("a drive on which Windows knows no real paths can hold the library, and links are followed there, too", () => {
  const folder = createTestFolder();
  putFile(join(folder, "disk/a.stl"));
  symlinkSync(createTestFolder(), join(folder, "disk/out"));
  symlinkSync(join(folder, "disk"), join(folder, "library"));
  const native = vi.spyOn(realpathSync, "native").mockImplementation(() => {
    throw Object.assign(new Error("illegal operation on a directory"), { code: "EISDIR" });
  });
  onTestFinished(() => native.mockRestore());
  const library = join(folder, "library");
  for (const name of ["a.stl", "new/b.stl"]) expect(containedPath(library, name)).toBe(join(library, name));
  expect(() => containedPath(library, "out/key")).toThrow("Path traversal detected");
});

test("a hostile name of a hundred thousand folders is looked at no longer than any other", async () => {
  const folder = createTestFolder();
  const name = `${"a/".repeat(100_000)}x.stl`;
  expect(await processorSeconds(() => containedPath(folder, name))).toBeLessThan(2);
});
