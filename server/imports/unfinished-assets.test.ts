/*
 * Plays a crash during three imports, then the tidying at the next start. One asset has its row in
 * the library, one has only its final files, and one has only staged files. Cleanup goes by the
 * notes left behind, so a folder without a note survives.
 */
import { randomUUID } from "node:crypto";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { createLibraryFolder, putFile } from "../../testing/folders.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { createAtomicImportWriter } from "../files/import-atomic-writer.ts";
import { noteUnfinishedAsset, removeUnfinishedAssets } from "./unfinished-assets.ts";

test("after a crash, the files of new assets stay exactly when the library knows the asset", () => {
  const db = openTestLibrary();
  const { dirs: DIRS } = createLibraryFolder();
  const [known, renamed, staged] = ["known", "renamed", "staged"].map((name) => {
    const id = randomUUID();
    // `readNote` accepts a folder only if it carries the first eight characters of the id.
    return { id, folder: `local_${id.slice(0, 8)}_${name}` };
  });
  /** The process ends before this does. */
  const neverEnds = () => new Promise<void>(() => {});
  // The note is written before the first await, so it exists once the call returns; pending work
  // keeps `finally` from removing it.
  for (const asset of [known!, renamed!, staged!]) void noteUnfinishedAsset({ DIRS }, asset, neverEnds);
  for (const { id, folder } of [known!, renamed!]) {
    putFile(join(DIRS.downloads, folder, "a.stl"));
    putFile(join(DIRS.covers, `${id}.png`));
  }
  const writer = createAtomicImportWriter({ db, operationId: staged!.id });
  putFile(join(writer.stageDirectory(join(DIRS.downloads, staged!.folder)), "half.stl"));
  // Not a valid note name: the note goes, but no asset files are touched.
  putFile(join(DIRS.downloads, ".unfinished", "no asset at all"));
  putFile(join(DIRS.downloads, "somebody's", "file.stl"));
  addAsset(db, known!);

  removeUnfinishedAssets({ db, DIRS });
  expect(readdirSync(DIRS.downloads).sort()).toEqual([".unfinished", known!.folder, "somebody's"]);
  expect(readdirSync(join(DIRS.downloads, ".unfinished"))).toEqual([]);
  expect(readdirSync(DIRS.covers)).toEqual([`${known!.id}.png`]);
});
