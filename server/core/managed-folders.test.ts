import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, putFile } from "../../testing/folders.ts";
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
