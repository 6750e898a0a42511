import { existsSync, readFileSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { pretendFreeSpace } from "../../testing/system-calls.ts";
import { changeWithSpareRoom, withSpareRoom } from "./spare-room.ts";

const MB = 1024 * 1024;
/** A disk that holds nothing but what is set aside, and what others have written. */
const disk = { folder: "", sizeBytes: 0, othersBytes: 0 };

beforeEach(() => {
  Object.assign(disk, { folder: createTestFolder(), sizeBytes: 100 * MB, othersBytes: 0 });
  pretendFreeSpace(freeBytes);
});

test("room is set aside where there is plenty, and free for what has to work on a full disk", async () => {
  await use();
  expect(spareBytes()).toBe(8 * MB);
  for (const outcome of ["works", "fails"]) {
    fillDisk();
    const working = use(async (isDiskFull) => {
      expect([isDiskFull, freeBytes()]).toEqual([true, 8 * MB]);
      if (outcome === "fails") throw new Error("no");
    });
    await working.catch(() => {});
    expect(spareBytes(), "what is left would be filled by others").toBe(7.5 * MB);
    disk.othersBytes = 0;
    await use();
    expect(spareBytes()).toBe(8 * MB);
  }
});

test("what a killed program had given up is set aside by the next one", async () => {
  putFile(spareFile(), "");
  disk.othersBytes = disk.sizeBytes - 6 * MB;
  await use();
  expect(spareBytes()).toBe(5.5 * MB);
});

test("a small change gets room only when it finds none, and waits for nothing", async () => {
  await use();
  fillDisk();
  const change = vi.fn(() => {
    if (freeBytes() === 0) throw Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
    return "done";
  });
  expect(changeWithSpareRoom(join(disk.folder, "plivora.db"), change)).toBe("done");
  expect(change).toHaveBeenCalledTimes(2);
  const failure = new Error("no");
  change.mockImplementation(() => {
    throw failure;
  });
  expect(() => changeWithSpareRoom(join(disk.folder, "plivora.db"), change)).toThrow(failure);
  expect(change).toHaveBeenCalledTimes(3);
});

test("a link in its place leads to somebody's file, which stays as it is", async () => {
  const file = putFile(join(createTestFolder(), "notes.txt"), "mine");
  symlinkSync(file, spareFile());
  for (const othersBytes of [0, disk.sizeBytes]) {
    disk.othersBytes = othersBytes;
    await use();
    expect(readFileSync(file, "utf8")).toBe("mine");
  }
});

test("a library that never had any takes none of the last room, and one in memory none at all", async () => {
  fillDisk();
  await use();
  disk.othersBytes = disk.sizeBytes - 20 * MB;
  await use();
  expect(existsSync(spareFile())).toBe(false);
  disk.othersBytes = 0;
  expect(await withSpareRoom(":memory:", async (isDiskFull) => isDiskFull)).toBe(false);
  expect(existsSync("spare-room")).toBe(false);
});

function use(work: (isDiskFull: boolean) => Promise<void> = async () => {}): Promise<void> {
  return withSpareRoom(join(disk.folder, "plivora.db"), work);
}

function fillDisk(): void {
  disk.othersBytes = disk.sizeBytes - spareBytes();
}

function freeBytes(): number {
  return disk.sizeBytes - disk.othersBytes - spareBytes();
}

function spareBytes(): number {
  return statSync(spareFile(), { throwIfNoEntry: false })?.size ?? 0;
}

function spareFile(): string {
  return join(disk.folder, "spare-room");
}
