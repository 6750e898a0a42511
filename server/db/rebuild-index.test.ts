import { readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, test, vi } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { createLibraryFolder, putFile } from "../../testing/folders.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { type ModelRow, rowToModel } from "./asset-record.ts";
import { createSidecarWriter } from "./metadata-sidecar.ts";
import { rebuildFromSidecars, reconcileDatabaseIndexes } from "./rebuild-index.ts";

const TABLES = ["models", "model_files", "model_tags", "model_collections"];

function openFilledLibrary() {
  const db = openTestLibrary();
  db.exec("INSERT INTO collections (id, name) VALUES ('kept', 'Kept'), ('second', 'Second')");
  addAsset(db, {
    id: "a",
    code: "3D-0000-AAAA",
    tags: [" Dragon ", "dragon"],
    collectionId: "kept",
    files: [{ name: "a.stl", localName: "a.stl", downloaded: true }, { name: "b" }],
  });
  db.exec(`
    INSERT INTO model_files (id, modelId, name, versionOf, versionNum)
    SELECT 'newer', modelId, name, id, 2 FROM model_files WHERE name = 'a.stl';
    INSERT INTO model_collections (modelId, collectionId, addedAt) VALUES ('a', 'second', '2026-01-01');
  `);
  addAsset(db, { id: "trashed", deleted: true, volumeCm3: 0 });
  const { dirs } = createLibraryFolder();
  const writeMetadata = createSidecarWriter(db, dirs);
  for (const id of ["a", "trashed"]) writeMetadata({ id });
  return { db, directory: dirs.metadata, writeMetadata };
}

const readTables = (db: ReturnType<typeof openTestLibrary>) =>
  TABLES.map((table) => db.prepare(`SELECT * FROM ${table} ORDER BY rowid`).all());

test("a lost library comes back from its sidecars as it was, and a second rebuild changes nothing", async () => {
  const { db, directory } = openFilledLibrary();
  const before = readTables(db);
  expect(readdirSync(directory).sort()).toEqual(["a.json", "trashed.json"]);

  const rebuilt = openTestLibrary();
  rebuilt.exec("INSERT INTO collections (id, name) VALUES ('kept', 'Kept'), ('second', 'Second')");
  expect(await rebuildFromSidecars(rebuilt, directory)).toEqual({ rebuilt: 2, preserved: 0, errors: 0, total: 2 });
  expect(readTables(rebuilt)).toEqual(before);
  expect(await rebuildFromSidecars(rebuilt, directory)).toEqual({ rebuilt: 0, preserved: 2, errors: 0, total: 2 });
  expect(readTables(rebuilt)).toEqual(before);
  expect(rebuilt.prepare("SELECT rowid FROM models_fts WHERE models_fts MATCH 'dragon'").all()).toHaveLength(1);
});

test("an older copy of the library gets the later changes back, and keeps what no sidecar tells", async () => {
  const { db, directory, writeMetadata } = openFilledLibrary();
  addAsset(db, { id: "printed" });
  db.exec("INSERT INTO model_embeddings (modelId, embedding, modelName, dimensions) VALUES ('a', x'00', 'words', 1)");
  const backup = db.serialize();
  const tables = [...TABLES, "model_embeddings"];

  db.exec(`
    UPDATE models
    SET version = 2, name = 'Dragon', tags = '["castle"]', collectionId = 'second', files = json_remove(files, '$[1]')
    WHERE id = 'a';
    DELETE FROM model_tags;
    INSERT INTO model_tags (modelId, tag) VALUES ('a', 'castle');
    DELETE FROM model_collections WHERE collectionId = 'kept';
    DELETE FROM model_files WHERE name = 'b';
    INSERT INTO model_files (id, modelId, name, versionOf, versionNum)
    SELECT 'newest', modelId, name, versionOf, 3 FROM model_files WHERE id = 'newer';
    UPDATE models SET version = 2, deleted = 0 WHERE id = 'trashed';
    UPDATE models SET lastPrintedAt = '2026-02-02', printHistory = '[{"id":"print"}]' WHERE id = 'printed';
  `);
  addAsset(db, { id: "new", tags: ["new"] });
  for (const id of ["a", "trashed", "printed", "new"]) writeMetadata({ id });
  const readAll = (library: typeof db) =>
    tables.map((table) => library.prepare(`SELECT * FROM ${table} ORDER BY 1, 2`).all());

  const restored = new Database(backup);
  restored.pragma("foreign_keys = ON");
  expect(await rebuildFromSidecars(restored, directory)).toEqual({ rebuilt: 4, preserved: 0, errors: 0, total: 4 });
  expect(readAll(restored)).toEqual(readAll(db));
  expect(restored.prepare("SELECT name FROM models_fts WHERE models_fts MATCH 'castle'").pluck().all()).toEqual([
    "Dragon",
  ]);

  // What was changed since is newer than any sidecar, and what is being purged is on its way.
  restored.exec(`
    UPDATE models SET version = 3, name = 'Wyvern' WHERE id = 'a';
    UPDATE models SET version = 1, deleted = 2 WHERE id = 'trashed';
  `);
  expect(await rebuildFromSidecars(restored, directory)).toMatchObject({ rebuilt: 0, preserved: 4 });
  expect(restored.prepare("SELECT name FROM models WHERE id = 'a'").pluck().get()).toBe("Wyvern");
});

test("a sidecar without a snapshot is restored from its lists; memberships of lost collections are dropped", async () => {
  const { directory } = openFilledLibrary();
  const path = join(directory, "a.json");
  const { indexSnapshot, ...flat } = JSON.parse(readFileSync(path, "utf8"));
  expect(indexSnapshot.collections.map((row: { collectionId: string }) => row.collectionId)).toEqual([
    "kept",
    "second",
  ]);
  writeFileSync(path, JSON.stringify(flat));

  const db = openTestLibrary();
  await rebuildFromSidecars(db, directory);
  const files = db.prepare("SELECT name, fileType, downloaded, createdBy FROM model_files").all();
  expect(files).toEqual([
    { name: "a.stl", fileType: "stl", downloaded: 1, createdBy: "index-recovery" },
    { name: "b", fileType: "bin", downloaded: 0, createdBy: "index-recovery" },
  ]);
  expect(db.prepare("SELECT * FROM model_collections").all()).toEqual([]);
  const row = db.prepare<[], ModelRow>("SELECT * FROM models WHERE id = 'a'").get()!;
  expect(rowToModel(row).collectionId).toBe("kept");
});

test("what lies in a copied archive isn't counted as a file of its own size", () => {
  const db = openTestLibrary();
  const archive = { name: "a.zip", localName: "a.zip", downloaded: true, size: 5 };
  const member = { name: "b.stl", archivePath: "/library/a.zip::b.stl", downloaded: true, size: 9 };
  addAsset(db, { id: "a", files: [archive, member] }, { isMirrored: false });
  reconcileDatabaseIndexes(db);
  expect(db.prepare("SELECT SUM(size) FROM model_files WHERE downloaded = 1").pluck().get()).toBe(5);
});

test("the file rows of an asset with a folder aren't added a second time", () => {
  const db = openTestLibrary();
  addAsset(db, { id: "a", folder: "dragon", files: [{ name: "a.stl", localName: "a.stl", downloaded: true }] });
  db.prepare("UPDATE model_files SET localName = ?").run(join("dragon", "a.stl"));
  expect(reconcileDatabaseIndexes(db)).toBe(0);
});

test("a file that lies nowhere has a row beside the stored file of its name, after one repair as after two", () => {
  const db = openTestLibrary();
  const files = [{ name: "a.stl", localName: "a.stl" }, { name: "a.stl" }, { name: "a.stl" }];
  addAsset(db, { id: "a", files }, { isMirrored: false });
  expect(reconcileDatabaseIndexes(db)).toBe(2);
  expect(reconcileDatabaseIndexes(db)).toBe(0);
});

type Sidecar = Record<string, unknown> & { indexSnapshot: { version: number; files: Record<string, unknown>[] } };

const REFUSED: Record<string, (sidecar: Sidecar) => unknown> = {
  "another asset's id": (sidecar) => ({ ...sidecar, id: "other" }),
  "a file list that is none": (sidecar) => ({ ...sidecar, files: {} }),
  "a blank name": (sidecar) => ({ ...sidecar, name: " " }),
  "a snapshot of a later format": (sidecar) => ({
    ...sidecar,
    indexSnapshot: { ...sidecar.indexSnapshot, version: 2 },
  }),
  "a version of a foreign file": ({ indexSnapshot, ...rest }) => ({
    ...rest,
    indexSnapshot: { ...indexSnapshot, files: indexSnapshot.files.map((file) => ({ ...file, versionOf: "foreign" })) },
  }),
  "a file row of another asset": ({ indexSnapshot, ...rest }) => ({
    ...rest,
    indexSnapshot: { ...indexSnapshot, files: indexSnapshot.files.map((file) => ({ ...file, modelId: "holder" })) },
  }),
  "a code that another asset holds": (sidecar) => ({ ...sidecar, code: "3D-TAKEN" }),
  "a file entry without a name": (sidecar) => ({ ...sidecar, files: [{ size: 1 }] }),
  "a value of a wrong type": (sidecar) => ({ ...sidecar, notes: { text: "x" } }),
};

for (const [what, damage] of Object.entries(REFUSED)) {
  test(`a sidecar with ${what} is counted as an error, and nothing of it stays`, async () => {
    const { directory } = openFilledLibrary();
    const path = join(directory, "a.json");
    writeFileSync(path, JSON.stringify(damage(JSON.parse(readFileSync(path, "utf8")))));
    const db = openTestLibrary();
    addAsset(db, { id: "holder", code: "3D-TAKEN" });
    const before = readTables(db);
    rmSync(join(directory, "trashed.json"));
    expect(await rebuildFromSidecars(db, directory)).toEqual({ rebuilt: 0, preserved: 0, errors: 1, total: 1 });
    expect(readTables(db)).toEqual(before);
  });
}

test("links, folders and broken JSON are refused, other files are no sidecars", async () => {
  const { directory } = openFilledLibrary();
  symlinkSync(join(directory, "a.json"), join(directory, "link.json"));
  putFile(join(directory, "folder.json", "x"));
  putFile(join(directory, "broken.json"), "{");
  putFile(join(directory, "UPPER.JSON"), "{}");
  putFile(join(directory, "left.tmp"), "{}");
  expect(await rebuildFromSidecars(openTestLibrary(), directory)).toEqual({
    rebuilt: 2,
    preserved: 0,
    errors: 3,
    total: 5,
  });
  expect((await rebuildFromSidecars(openTestLibrary(), join(directory, "missing"))).total).toBe(0);
});

test("a locked library ends the rebuild instead of counting as a bad sidecar", async () => {
  const { directory } = openFilledLibrary();
  const db = openTestLibrary();
  db.pragma("query_only = ON");
  await expect(rebuildFromSidecars(db, directory)).rejects.toThrow(/readonly/);
});

test("an asset whose lists can't be read is left out of the repair of all others", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const db = openTestLibrary();
  addAsset(db, { id: "good", tags: ["Castle"], files: [{ name: "a.stl" }] }, { isMirrored: false });
  addAsset(db, { id: "nameless", tags: ["x"], files: [{ name: "b.stl" }, { size: 3 }] }, { isMirrored: false });
  addAsset(db, { id: "no-list" });
  db.exec(`UPDATE models SET tags = '"dragon"' WHERE id = 'no-list'`);

  expect(reconcileDatabaseIndexes(db)).toBe(2);
  expect(db.prepare("SELECT modelId FROM model_tags UNION ALL SELECT modelId FROM model_files").pluck().all()).toEqual([
    "good",
    "good",
  ]);
  expect(warn.mock.calls).toEqual([
    ["[index] Asset skipped:", "nameless", "SIDECAR_INVALID_FILE"],
    ["[index] Asset skipped:", "no-list", "INDEX_INVALID_MODEL_LIST"],
  ]);
  expect(reconcileDatabaseIndexes(db)).toBe(0);
  warn.mockRestore();
});

test("a repair that the database ends leaves nothing behind", () => {
  const db = openTestLibrary();
  for (let number = 0; number <= 250; number++) addAsset(db, { id: `a${number}`, tags: ["x"] }, { isMirrored: false });
  db.exec(`CREATE TRIGGER full BEFORE INSERT ON model_tags WHEN NEW.modelId = 'a99'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
  expect(() => reconcileDatabaseIndexes(db)).toThrow("disk full");
  expect(db.prepare("SELECT count(*) FROM model_tags").pluck().get()).toBe(0);
});

test("a sidecar that can't be written is only reported, and the old one stays", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const { db, directory, writeMetadata } = openFilledLibrary();
  db.exec("DELETE FROM models WHERE id = 'a'");
  for (const id of ["a", "../a", "con"]) writeMetadata({ id });
  expect(readdirSync(directory).sort()).toEqual(["a.json", "trashed.json"]);
  expect(warn.mock.calls).toEqual([
    ["[meta]", "SIDECAR_MODEL_MISSING"],
    ["[meta]", "METADATA_WRITE_FAILED"],
    ["[meta]", "METADATA_WRITE_FAILED"],
  ]);
  warn.mockRestore();
});

test("a sidecar that the disk refused is made up for as soon as another can be written", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const { db, directory, writeMetadata } = openFilledLibrary();
  const obstacle = join(directory, "a.json");
  rmSync(obstacle);
  putFile(join(obstacle, "in the way"), "");
  db.exec("UPDATE models SET notes = 'newest' WHERE id = 'a'");
  writeMetadata({ id: "a" });
  expect(warn).toHaveBeenCalledOnce();
  rmSync(obstacle, { recursive: true });
  writeMetadata({ id: "trashed" });
  expect(JSON.parse(readFileSync(obstacle, "utf8")).notes).toBe("newest");
  warn.mockRestore();
});
