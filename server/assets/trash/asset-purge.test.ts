import fs, { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { replaceCalls } from "../../../testing/system-calls.ts";
import { purgeAssets } from "./asset-purge.ts";

test("the removal of files is on the disk before the rows go that lead to them", async () => {
  const library = openAssetLibrary();
  const { db, DIRS } = library;
  const path = putFile(join(DIRS.downloads, "lamp/lamp.stl"));
  const files = [{ name: "lamp.stl", localName: "lamp.stl", downloaded: true }];
  addAsset(db, { id: "a", folder: "lamp", files, deleted: true });
  const countRows = db.prepare("SELECT count(*) FROM model_files").pluck();
  const states: unknown[] = [];
  const { fsync } = fs;
  replaceCalls(fs, {
    fsync(file: number, done: fs.NoParamCallback) {
      states.push({ isThere: existsSync(path), rows: countRows.get() });
      fsync(file, done);
    },
  });
  await purgeAssets(library, ["a"]);
  expect(states.at(-1)).toEqual({ isThere: false, rows: 1 });
  expect(countRows.get()).toBe(0);
});
