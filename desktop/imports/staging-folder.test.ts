import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder } from "../../testing/folders.ts";
import { createStaging } from "./staging-folder.ts";

const GB = 1e9;

/** Gives folders so much free space, in gigabytes. */
function setFreeSpace(free: Record<string, number>): void {
  const statfs = async (folder: string) => ({ bavail: free[folder]! * GB, bsize: 1 });
  vi.spyOn(fs, "statfs").mockImplementation(statfs as unknown as typeof fs.statfs);
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
}

const places = [
  { when: "all is one disk", copies: 30, temp: 40, data: 40, place: "temp" },
  { when: "the memory hardly feels them", copies: 1, temp: 4, data: 50, place: "temp" },
  { when: "they would fill the memory", copies: 3, temp: 4, data: 50, place: "data" },
  { when: "the memory can't hold them", copies: 9, temp: 4, data: 50, place: "data" },
  { when: "the library's disk has no room for them twice", copies: 5, temp: 8, data: 9, place: "temp" },
  { when: "only the library's disk can hold them", copies: 5, temp: 4, data: 9, place: "data" },
  { when: "the library's disk is full", copies: 3, temp: 4, data: 0, place: "temp" },
] as const;
for (const { when, copies, place, ...free } of places) {
  test(`copies wait in the ${place} folder when ${when}`, async () => {
    const [temp, data] = [createTestFolder(), createTestFolder()];
    setFreeSpace({ [temp]: free.temp, [data]: free.data });
    const folder = await createStaging("localFiles", copies * GB, { temp, data });
    expect(dirname(folder)).toBe(place === "temp" ? temp : join(data, "import-staging"));
  });
}

test("copies are refused when they fit nowhere, or only where the server imports nothing from", async () => {
  const temp = createTestFolder();
  for (const [data, freeInData] of [
    [createTestFolder(), 8],
    ["/root/library", 50],
  ] as const) {
    setFreeSpace({ [temp]: 4, [data]: freeInData });
    const staging = createStaging("watchedFolder", 9 * GB, { temp, data });
    await expect(staging).rejects.toMatchObject({ code: "IMPORT_DISK_SPACE_LOW" });
  }
});
