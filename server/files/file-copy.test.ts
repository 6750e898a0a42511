import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { copyBytes } from "./file-copy.ts";

test("a copy never replaces a file", () => {
  const folder = createTestFolder();
  const source = putFile(join(folder, "source.stl"), "new");
  const copy = join(folder, "deep", "down", "copy.stl");
  expect(copyBytes(source, copy)).toBe(3);
  putFile(source, "newer");
  expect(() => copyBytes(source, copy)).toThrow(expect.objectContaining({ code: "EEXIST" }));
  expect(readFileSync(copy, "utf8")).toBe("new");
});
