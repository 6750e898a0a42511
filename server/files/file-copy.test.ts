import fs, { readFileSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { copyBytes, createFileCopier } from "./file-copy.ts";

afterEach(() => {
  vi.restoreAllMocks();
  syncBuiltinESMExports();
});

test("a file that is saved while it is copied comes as it was saved", () => {
  const folder = createTestFolder();
  const source = putFile(join(folder, "source.stl"), "old content");
  const { readSync } = fs;
  vi.spyOn(fs, "readSync").mockImplementationOnce((...input: unknown[]) => {
    writeFileSync(source, "new");
    return readSync(...(input as Parameters<typeof readSync>));
  });
  syncBuiltinESMExports();
  expect(copyBytes(source, join(folder, "copy.stl"))).toBe(3);
  expect(readFileSync(join(folder, "copy.stl"), "utf8")).toBe("new");
});

test("a copy has all bytes of a file and never replaces another", async () => {
  const folder = createTestFolder();
  const content = Buffer.alloc(2_500_000, "many pieces");
  const source = putFile(join(folder, "source.stl"), content);
  const copy = join(folder, "deep", "down", "copy.stl");
  const copyFileIndependent = createFileCopier();
  expect(await copyFileIndependent(source, copy)).toBe(content.length);
  putFile(source, "newer");
  const refusal = { code: "EEXIST", syscall: "open", message: expect.stringContaining("file already exists") };
  await expect(copyFileIndependent(source, copy)).rejects.toMatchObject(refusal);
  expect(readFileSync(copy).equals(content)).toBe(true);
  expect(await copyFileIndependent(source, join(folder, "next.stl"))).toBe(5);
});

// The system makes such files up while they are read, so they are always longer than they were.
test.runIf(process.platform === "linux")("a file that grows while it is copied is refused", () => {
  expect(() => copyBytes("/proc/self/status", join(createTestFolder(), "copy"))).toThrow("changed while it was copied");
});
