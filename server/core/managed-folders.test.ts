import { existsSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, putFile } from "../../testing/folders.ts";
import { ownedPath } from "../files/owned-path-operations.ts";
import { openManagedFolders } from "./managed-folders.ts";

test("the library's folders are made where the settings say, and a wrong setting is named", () => {
  const { dataDir } = createLibraryFolder();
  const covers = join(dataDir, "elsewhere", "covers");
  const folders = openManagedFolders({ coversDir: covers, downloadsDir: "" }, dataDir);
  expect(folders).toMatchObject({ covers, downloads: join(dataDir, "downloads") });
  expect(existsSync(covers)).toBe(true);

  const file = putFile(join(dataDir, "file"));
  expect(() => openManagedFolders({ imagesDir: file }, dataDir)).toThrow(
    expect.objectContaining({ message: expect.stringContaining("imagesDir"), code: "EEXIST" }),
  );
  expect(() => openManagedFolders({ downloadsDir: 5 }, dataDir)).toThrow(/downloadsDir/);
});

test("a storage folder whose disk isn't connected is never made anew in its place", () => {
  const { dataDir } = createLibraryFolder();
  const downloadsDir = join(dataDir, "disk", "Plivora");
  expect(() => openManagedFolders({ downloadsDir }, dataDir)).toThrow(
    expect.objectContaining({ code: "ENOENT", setting: "downloadsDir" }),
  );
  expect(existsSync(join(dataDir, "disk"))).toBe(false);
});

test("a library behind a link can be written like any other", () => {
  const { dataDir } = createLibraryFolder();
  const link = join(dataDir, "link");
  symlinkSync(dataDir, link);
  const { metadata } = openManagedFolders({}, link);
  expect(ownedPath(metadata, "a.json")).toBe(join(dataDir, "metadata", "a.json"));
});
