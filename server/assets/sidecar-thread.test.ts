import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, onTestFinished, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { createLibraryFolder, putFile } from "../../testing/folders.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { createSidecarWriter } from "../db/metadata-sidecar.ts";
import { createSidecarThread } from "./sidecar-thread.ts";

test("the thread writes what the server would, and hands back what it can't", async () => {
  const { dataDir, dirs: DIRS } = createLibraryFolder();
  const path = join(dataDir, "library.db");
  writeFileSync(path, openTestLibrary().serialize());
  const db = new Database(path);
  onTestFinished(() => void db.close());
  const sidecar = (id: string) => join(DIRS.metadata, `${id}.json`);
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
