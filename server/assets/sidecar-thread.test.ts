import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, onTestFinished, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { createLibraryFolder, putFile } from "../../testing/folders.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { createSidecarWriter } from "../db/metadata-sidecar.ts";
import { createMetadataWriter, createSidecarThread } from "./sidecar-thread.ts";

function openStoredLibrary() {
  const { dataDir, dirs: DIRS } = createLibraryFolder();
  const path = join(dataDir, "library.db");
  writeFileSync(path, openTestLibrary().serialize());
  const db = new Database(path);
  onTestFinished(() => void db.close());
  return { db, DIRS, sidecar: (id: string) => join(DIRS.metadata, `${id}.json`) };
}

test("the thread writes what the server would, and hands back what it can't", async () => {
  const { db, DIRS, sidecar } = openStoredLibrary();
  for (const id of ["a", "b", "stuck"]) addAsset(db, { id, tags: ["kit"], files: [{ name: "a.stl" }] });
  mkdirSync(sidecar("stuck"));
  addAsset(db, { id: "going" });
  db.exec("UPDATE models SET deleted = 2 WHERE id = 'going'");
  for (const id of ["gone", "going"]) putFile(sidecar(id), "{}");

  const handedBack: string[] = [];
  const writeSidecars = createSidecarThread({ db, DIRS, writeMetadata: ({ id }) => void handedBack.push(id) });
  await writeSidecars(["a", "gone", "going", "stuck", "b"]);
  expect(handedBack).toEqual(["stuck"]);
  for (const id of ["gone", "going"]) expect(existsSync(sidecar(id))).toBe(false);
  for (const id of ["a", "b"]) {
    const written = readFileSync(sidecar(id), "utf8");
    createSidecarWriter(db, DIRS)({ id });
    expect(written).toBe(readFileSync(sidecar(id), "utf8"));
  }
});

test("an asset with a huge list of files gets its sidecar a little later, as it is after the last of several edits", async () => {
  const { db, DIRS, sidecar } = openStoredLibrary();
  addAsset(db, { id: "small", files: [{ name: "a.stl" }] });
  addAsset(db, { id: "huge", files: [{ name: "a.stl", about: "x".repeat(1_000_000) }] });
  const writeMetadata = createMetadataWriter({ db, DIRS });
  for (const id of ["small", "huge"]) writeMetadata({ id });
  expect([sidecar("small"), sidecar("huge")].map((path) => existsSync(path))).toEqual([true, false]);

  const ratingInSidecar = () => JSON.parse(readFileSync(sidecar("huge"), "utf8")).rating;
  await expect.poll(() => existsSync(sidecar("huge"))).toBe(true);
  for (const rating of [1, 2, 3]) {
    db.prepare("UPDATE models SET rating = ? WHERE id = 'huge'").run(rating);
    writeMetadata({ id: "huge" });
  }
  await expect.poll(ratingInSidecar).toBe(3);
});
