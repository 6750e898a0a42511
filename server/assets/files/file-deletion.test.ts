import fs, { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { replaceCalls } from "../../../testing/system-calls.ts";
import { deleteFile } from "./file-deletion.ts";
import { listFileRows } from "./file-rows.ts";

test("a note leads to a deleted file until its removal is on the disk", async () => {
  const library = openAssetLibrary();
  const { db, DIRS } = library;
  const path = putFile(join(DIRS.downloads, "lamp/lamp.stl"));
  addAsset(db, { id: "a", folder: "lamp", files: [{ name: "lamp.stl", localName: "lamp.stl", downloaded: true }] });
  const countNotes = () => readdirSync(join(DIRS.downloads, ".unfinished")).length;
  const states: unknown[] = [];
  const { fsync } = fs;
  replaceCalls(fs, {
    fsync(file: number, done: fs.NoParamCallback) {
      states.push({ isThere: existsSync(path), notes: countNotes() });
      fsync(file, done);
    },
  });
  await deleteFile(library, listFileRows(db, "a")[0]!, { deleteDisk: true });
  expect(states.at(-1)).toEqual({ isThere: false, notes: 1 });
  expect(countNotes()).toBe(0);
});
