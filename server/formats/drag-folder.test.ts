import { readdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder } from "../../testing/folders.ts";
import { listDragFolders, openDragFolder } from "./drag-folder.ts";

const ownName = `plivora-drag-${process.getuid?.() ?? 0}`;

const strangers: Record<string, (path: string) => void> = {
  "a link": (path) => symlinkSync(createTestFolder(), path, "junction"),
  "a link to nothing": (path) => symlinkSync(`${path}-gone`, path, "junction"),
  "a file": (path) => writeFileSync(path, ""),
};
for (const [name, put] of Object.entries(strangers)) {
  test(`nothing is unpacked through ${name} that lies in the folder's place`, () => {
    const temp = createTestFolder();
    put(join(temp, "plivora-drag"));
    const folder = join(temp, ownName);
    expect(openDragFolder(temp)).toBe(folder);
    expect(listDragFolders(temp)).toEqual([folder]);
    expect(readdirSync(temp).sort()).toEqual(["plivora-drag", ownName]);
  });
}

test("without a place of its own nothing is unpacked", () => {
  const temp = createTestFolder();
  for (const name of ["plivora-drag", ownName]) writeFileSync(join(temp, name), "");
  expect(() => openDragFolder(temp)).toThrow("Others have taken the places for unpacked files");
  expect(listDragFolders(temp)).toEqual([]);
});

test.skipIf(process.platform === "win32")("another account's folder is left alone, also when it appears later", () => {
  const temp = createTestFolder();
  const usual = join(temp, "plivora-drag");
  expect(openDragFolder(temp)).toBe(usual);
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(process, "getuid").mockReturnValue(12345);
  expect(listDragFolders(temp)).toEqual([`${usual}-12345`]);
});
