import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { afterUse } from "../../../testing/after-use.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createLibraryFolder, putFile } from "../../../testing/folders.ts";
import { libraryOptions } from "../../../testing/library.ts";
import { pretendFreeSpace } from "../../../testing/system-calls.ts";
import { openLibrary } from "../../db/library.ts";
import { purgeAssets } from "./asset-purge.ts";

test("on a full disk assets go a few at a time, also those that share a file", async () => {
  pretendFreeSpace(() => 0);
  const { dataDir, dirs } = createLibraryFolder();
  const db = await openLibrary(libraryOptions(dataDir));
  afterUse(() => db.close());
  const shared = { name: "a.stl", localName: "a.stl", downloaded: true };
  const path = putFile(join(dirs.downloads, "a.stl"));
  const ids = Array.from({ length: 450 }, (_, index) => `asset ${index}`);
  db.transaction(() => {
    for (const id of ids) addAsset(db, { id, deleted: true, files: id.endsWith("00") ? [shared] : [] });
  })();
  const { purged, failures } = await purgeAssets({ db, DIRS: dirs, deleteMetadata: () => {} }, ids);
  expect([purged.size, failures.size]).toEqual([450, 0]);
  expect(db.prepare("SELECT COUNT(*) FROM models").pluck().get()).toBe(0);
  expect(existsSync(path)).toBe(false);
});
