import { mkdirSync, readdirSync, renameSync, rmdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { purgeAssets } from "../trash/asset-purge.ts";
import { storeNewAsset } from "../unfinished-assets.ts";
import { expectStorageDisk } from "./storage-disk.ts";

test("while the disk of the storage folder is gone, nothing comes in and nothing goes for good", async () => {
  const library = openAssetLibrary();
  const { downloads } = library.DIRS;
  const store = () =>
    storeNewAsset(library, "new", async (writer) => {
      putFile(writer.stageFile(join(downloads, "new.stl")));
      await writer.settle();
      writer.commit(() => {});
    });
  const purge = async () => (await purgeAssets({ ...library, deleteMetadata: () => {} }, ["a"])).purged.size;
  addAsset(library.db, { id: "a", deleted: true, files: [{ name: "a.stl", localName: "a.stl", downloaded: true }] });
  for (const name of ["a.stl", ".plivora-storage"]) putFile(join(downloads, name));
  expectStorageDisk(downloads);

  renameSync(downloads, `${downloads} elsewhere`);
  mkdirSync(downloads); // the mount point
  await expect(store()).rejects.toMatchObject({ code: "STORAGE_DISK_GONE" });
  expect([await purge(), readdirSync(downloads)]).toEqual([0, []]);

  rmdirSync(downloads);
  renameSync(`${downloads} elsewhere`, downloads);
  await store();
  expect([await purge(), readdirSync(downloads).sort()]).toEqual([1, [".plivora-storage", ".unfinished", "new.stl"]]);
});
