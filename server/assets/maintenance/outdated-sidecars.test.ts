/*
 * Checks which side wins when sidecars and database disagree. The first test puts an older copy of
 * the database in place of the current one, lets the program change it by itself over two starts,
 * and then rebuilds from the sidecars. The tests at the end cover the opposite case, where the row
 * is ahead of its sidecar though both have the same version.
 */
import { readFileSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { createLibraryFolder } from "../../../testing/folders.ts";
import { libraryOptions, openTestLibrary } from "../../../testing/library.ts";
import { openLibrary } from "../../db/library.ts";
import { createSidecarWriter } from "../../db/metadata-sidecar.ts";
import { rebuildFromSidecars } from "../../db/rebuild-index.ts";
import { vacuumBackup } from "../../db/sqlite-filename.ts";
import { replaceCover } from "../covers/cover-writer.ts";
import { renewSidecars } from "./outdated-sidecars.ts";

test("what the program notices by itself in an older copy of the library never outweighs later changes", async () => {
  const { dataDir, dirs } = createLibraryFolder();
  const options = libraryOptions(dataDir);
  const copy = join(dataDir, "copy.db");
  const library = await openLibrary(options);
  addAsset(library, { id: "a", name: "Ring" });
  addAsset(library, { id: "unchanged", name: "Owl" });
  addAsset(library, { id: "versioned", files: [{ name: "one.stl" }] });
  createSidecarWriter(library, dirs)({ id: "unchanged" });
  // The copy knows neither the new name nor the second file, which are stored below. Only the
  // sidecars written after that keep them.
  vacuumBackup(library, copy);
  library.exec("UPDATE models SET name = 'Dragon', version = 2 WHERE id = 'a'");
  // As older releases did it: the asset's own version stays.
  library.exec("INSERT INTO model_files (id, modelId, name) VALUES ('later', 'versioned', 'two.stl')");
  // `unchanged` is left out: its sidecar dates from before the copy and agrees with it.
  for (const id of ["a", "versioned"]) createSidecarWriter(library, dirs)({ id });
  // The database has to be closed before its file is replaced by the copy.
  library.close();
  rmSync(options.databasePath);
  renameSync(copy, options.databasePath);

  const readSidecar = (id: string) => JSON.parse(readFileSync(join(dirs.metadata, `${id}.json`), "utf8"));
  // Whoever looks at the older state first starts the program more than once before the repair.
  for (const start of [1, 2]) {
    const db = await openLibrary(options);
    const writeMetadata = createSidecarWriter(db, dirs);
    // Raises the versions as the program's own work might. `a` goes from 1 to at least 6, above
    // the 2 in its sidecar, so comparing versions alone would wrongly prefer the copy.
    db.exec("UPDATE models SET sync_state = 'orphaned', version = version + 5");
    const services = {
      db,
      DIRS: dirs,
      writeMetadata,
      auditLog() {},
      recordPluginAssetWrite: () => null,
      emitEvent() {},
    };
    const asset = { id: "a", folder: null, cover: null };
    await replaceCover(services, asset, Buffer.from("made by the page")); // which nobody asked for
    await renewSidecars(services);
    // The sidecar must survive both the new cover and the repair, as it holds the only trace of
    // the name Dragon.
    expect(readSidecar("a")).toMatchObject({ name: "Dragon", version: 2 });
    // Nothing was lost here, so the sidecar follows the row: version 6 after the first start, 11
    // after the second.
    expect(readSidecar("unchanged")).toMatchObject({ version: 1 + 5 * start });
    db.close();
  }

  const db = await openLibrary(options);
  const nameNow = () => db.prepare("SELECT name FROM models WHERE id = 'a'").pluck().get();
  // The two are `a` and `versioned`; the sidecar of the latter has one more file, though its
  // version was never raised for it.
  expect(await rebuildFromSidecars(db, dirs.metadata)).toMatchObject({ rebuilt: 2 });
  expect(nameNow()).toBe("Dragon");
  const files = db.prepare("SELECT name FROM model_files WHERE modelId = 'versioned' ORDER BY name").pluck();
  expect(files.all()).toEqual(["one.stl", "two.stl"]);

  // From here on only the version tells, as in any library that wasn't opened from a copy.
  db.exec("DELETE FROM model_files WHERE id = 'later'");
  // The sidecar still lists the second file, but the rebuild has settled the copy's state, and an
  // equal version no longer brings anything back.
  expect(await rebuildFromSidecars(db, dirs.metadata)).toMatchObject({ rebuilt: 0 });

  // A change made after the rebuild has the higher version and must outweigh the sidecar.
  db.exec("UPDATE models SET name = 'Wyvern', version = version + 1 WHERE id = 'a'");
  expect(await rebuildFromSidecars(db, dirs.metadata)).toMatchObject({ rebuilt: 0 });
  expect(nameNow()).toBe("Wyvern");
  db.close();
});

/**
 * Both columns change while the version stays, so a sidecar can be outdated although its version
 * is equal.
 */
const worksThatLeaveTheVersion = [
  { what: "a print", column: "lastPrintedAt", value: "2026-01-02T00:00:00.000Z" },
  { what: "a saved version", column: "versions", value: '[{"id":"1","savedAt":"2026-01-02T00:00:00.000Z"}]' },
];
for (const { what, column, value } of worksThatLeaveTheVersion) {
  test(`${what} that was stored right before a crash gets into the sidecar at the next start`, async () => {
    const { dirs } = createLibraryFolder();
    const db = openTestLibrary();
    const writeMetadata = createSidecarWriter(db, dirs);
    addAsset(db, { id: "a" });
    writeMetadata({ id: "a" });
    // Stored after the sidecar was written, and without writing it again: the state that a crash
    // between the two steps leaves.
    db.prepare(`UPDATE models SET ${column} = ? WHERE id = 'a'`).run(value);
    await renewSidecars({ db, DIRS: dirs, writeMetadata });
    expect(readFileSync(join(dirs.metadata, "a.json"), "utf8")).toContain("2026-01-02");
  });
}
