import { readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { oneAtATime } from "../../../common/one-at-a-time.ts";
import { createLibraryFolder, createTestFolder, putFile } from "../../../testing/folders.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { copyBytes } from "../../files/file-copy.ts";
import { readFileState } from "../../files/file-state.ts";
import { createAtomicImportWriter } from "../../files/import-atomic-writer.ts";
import type { FileThread } from "../../files/ordered-copies.ts";
import type { FolderUnit } from "./folder-units.ts";
import { copyUnitFiles } from "./unit-copy.ts";

/** Copies a unit whose second file is saved as often after it was copied. */
async function copyWhileSaving(timesSaved: number) {
  const { dirs } = createLibraryFolder();
  const sourceRoot = createTestFolder();
  const filePaths = ["a.stl", "b.stl"].map((name) => putFile(join(sourceRoot, name), "half"));
  const unit = { filePaths, sourceRoot, sourceKind: "folder" } as unknown as FolderUnit;
  const writer = createAtomicImportWriter({ db: openTestLibrary(), operationId: "import" });
  let left = timesSaved;
  const copyFiles: FileThread["copyFiles"] = async (copies) => {
    const sizesBytes = copies.map(({ sourcePath, destinationPath }) => copyBytes(sourcePath, destinationPath));
    if (left-- > 0) writeFileSync(filePaths[1]!, `the whole, ${"more ".repeat(timesSaved - left)}`);
    return { sizesBytes };
  };
  const place = { id: "a", folder: "kit", writer, dirs };
  const files = await copyUnitFiles(
    place,
    unit,
    { copyFiles, inspectInTurn: oneAtATime() },
    readFileState(filePaths[0]!),
  );
  const copied = files.entries.map(({ localName }) => readFileSync(join(dirname(files.firstPath), localName!), "utf8"));
  return { copied, sizes: files.entries.map(({ size }) => size) };
}

test("a project of which a file is saved right after its copy comes with what was saved", async () => {
  expect(await copyWhileSaving(1)).toEqual({ copied: ["half", "the whole, more "], sizes: [4, 16] });
});

test("a project that is written to all the time fails, and says which file it was", async () => {
  await expect(copyWhileSaving(9)).rejects.toThrow(
    "Failed to copy b.stl into the local library: The file changed while it was copied.",
  );
});
