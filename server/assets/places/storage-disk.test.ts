import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, statSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile, putOldFile } from "../../../testing/folders.ts";
import { uploadIntoAsset } from "../files/file-upload.ts";
import { purgeAssets } from "../trash/asset-purge.ts";
import { storeNewAsset } from "../unfinished-assets.ts";
import { saveSnapshot } from "../versions/file-list-snapshots.ts";
import { expectStorageDisk, requireSeenDisk } from "./storage-disk.ts";

const GONE = { code: "STORAGE_DISK_GONE" };

test("while the disk of the storage folder is gone, nothing comes in and nothing goes for good", async () => {
  const library = openAssetLibrary();
  const { downloads } = library.DIRS;
  const store = (name: string, meanwhile = () => {}) =>
    storeNewAsset(library, name, async (writer) => {
      putFile(writer.stageFile(join(downloads, name)));
      await writer.settle();
      meanwhile();
      writer.commit(() => {});
    });
  const work = {
    store: () => store("new.stl"),
    upload: () => uploadIntoAsset(library, "b", { filename: "c.stl", content: Buffer.from("c") }),
    saveVersion: () => saveSnapshot(library, "b", {}),
    purge: () => purgeAssets({ ...library, deleteMetadata: () => {} }, ["a"]),
  };
  for (const [id, deleted] of [
    ["a", true],
    ["b", false],
  ] as const) {
    addAsset(library.db, { id, deleted, files: [{ name: id, localName: `${id}.stl`, downloaded: true }] });
    putOldFile(join(downloads, `${id}.stl`), id);
  }

  const elsewhere = `${downloads} elsewhere`;
  await expect(store("cut off.stl", () => renameSync(downloads, elsewhere))).rejects.toMatchObject(GONE);
  for (const [name, run] of Object.entries(work)) await expect(run(), name).rejects.toMatchObject(GONE);
  expect(existsSync(downloads)).toBe(false);

  renameSync(elsewhere, downloads);
  for (const run of Object.values(work)) await run();
  expect(readdirSync(downloads)).not.toContain("a.stl");
  expect(readdirSync(downloads)).toContain("new.stl");
});

const otherDisk = "/dev/shm";
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(tmpdir()).dev;

test.runIf(hasOtherDisk)("what lies in the place of the missing disk doesn't pass for the storage folder", () => {
  const disk = mkdtempSync(join(otherDisk, "plivora-"));
  onTestFinished(() => rmSync(disk, { recursive: true }));
  const folder = join(createTestFolder(), "storage");
  const connect = () => symlinkSync(disk, folder);
  connect();
  expectStorageDisk(folder);
  expect(() => requireSeenDisk(folder)).not.toThrow();

  rmSync(folder);
  mkdirSync(folder);
  for (const name of [".plivora-storage", ".unfinished/x"]) putFile(join(folder, name)); // from an earlier version
  expect(() => requireSeenDisk(folder)).toThrow(expect.objectContaining(GONE));

  renameSync(folder, join(dirname(folder), "aside"));
  connect();
  expect(() => requireSeenDisk(folder)).not.toThrow();
});
