/*
 * Checks that a drop is split into folders and loose files and reaches the one window function
 * that fits it. Each test gets a fresh desktop bridge that places files on D:, and the start
 * functions are mocks whose calls are cleared in between.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installDesktopBridge } from "../shell/desktop-bridge-stand-in.ts";
import { importDroppedItems, splitDroppedItems } from "./dropped-items.ts";

const target = { id: "p1", name: "Workshop" };
const starts = { startFolderImport: vi.fn(), startLocalFileImport: vi.fn(), startMixedImport: vi.fn() };

/** Names that end in a slash are folders. */
function drop(...names: string[]): DataTransfer {
  // Only the members that the splitting reads are built. The slash marks a folder for
  // webkitGetAsEntry but is taken off the file name, so "One/" gets the path D:\One.
  const items = names.map((name) => ({
    kind: "file",
    getAsFile: () => new File([], name.replace("/", "")),
    webkitGetAsEntry: () => ({ isDirectory: name.endsWith("/") }),
  }));
  return { items, files: [] } as unknown as DataTransfer;
}

let desktop: ReturnType<typeof installDesktopBridge>;
beforeEach(() => {
  vi.clearAllMocks();
  Object.assign(window, starts);
  desktop = installDesktopBridge({ getPathForFile: ({ name }) => `D:\\${name}` });
});
afterEach(() => desktop.remove());

const cases = [
  { dropped: ["One/", "Two/"], start: "startFolderImport", given: [["D:\\One", "D:\\Two"], target] },
  { dropped: ["a.stl"], start: "startLocalFileImport", given: [[expect.any(File)], target] },
  { dropped: ["a.stl", "One/"], start: "startMixedImport", given: [[expect.any(File)], ["D:\\One"], target] },
] as const;
for (const { dropped, start, given } of cases) {
  test(`a drop of ${dropped.join(" and ")} begins ${start}`, async () => {
    await importDroppedItems(drop(...dropped), target);
    // Comparing the whole call list also proves that the start ran exactly once.
    expect(starts[start].mock.calls).toEqual([given]);
  });
}

test("a library package counts as a folder even where only files are known", () => {
  // With no items the splitting falls back to files, where the name's ending decides. The capitals
  // check that case doesn't matter; a plain array will do, since it is only spread.
  const files = [new File([], "Shop.LIBRARY"), new File([], "a.stl")] as unknown as FileList;
  const { dirPaths, looseFiles } = splitDroppedItems({ items: [] as unknown as DataTransferItemList, files });
  expect([dirPaths, looseFiles.map(({ name }) => name)]).toEqual([["D:\\Shop.LIBRARY"], ["a.stl"]]);
});

test("without the desktop a folder has no place, and nothing of the drop is imported", async () => {
  desktop.remove();
  // The path is asked for before any start is called, so "a.stl" isn't imported alone when "One/"
  // fails.
  await expect(importDroppedItems(drop("a.stl", "One/"), null)).rejects.toThrow("Choose the folder from the Add menu");
  for (const start of Object.values(starts)) expect(start).not.toHaveBeenCalled();
});
