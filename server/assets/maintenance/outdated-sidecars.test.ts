import { renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { createLibraryFolder } from "../../../testing/folders.ts";
import { libraryOptions } from "../../../testing/library.ts";
import { openLibrary } from "../../db/library.ts";
import { createSidecarWriter } from "../../db/metadata-sidecar.ts";
import { rebuildFromSidecars } from "../../db/rebuild-index.ts";
import { vacuumBackup } from "../../db/sqlite-filename.ts";
import { renewSidecars } from "./outdated-sidecars.ts";

test("what the program notices by itself in an older copy of the library never outweighs later changes", async () => {
  const { dataDir, dirs } = createLibraryFolder();
  const options = libraryOptions(dataDir);
  const copy = join(dataDir, "copy.db");
  const library = await openLibrary(options);
  addAsset(library, { id: "a", name: "Ring" });
  vacuumBackup(library, copy);
  library.exec("UPDATE models SET name = 'Dragon', version = 2");
  createSidecarWriter(library, dirs)({ id: "a" });
  library.close();
  rmSync(options.databasePath);
  renameSync(copy, options.databasePath);

  const db = await openLibrary(options);
  const writeMetadata = createSidecarWriter(db, dirs);
  const nameNow = () => db.prepare("SELECT name FROM models").pluck().get();
  db.exec("UPDATE models SET sync_state = 'orphaned', version = version + 5");
  await renewSidecars({ db, DIRS: dirs, writeMetadata });
  expect(await rebuildFromSidecars(db, dirs.metadata)).toMatchObject({ rebuilt: 1 });
  expect(nameNow()).toBe("Dragon");

  db.exec("UPDATE models SET name = 'Wyvern', version = version + 1");
  expect(await rebuildFromSidecars(db, dirs.metadata)).toMatchObject({ rebuilt: 0 });
  expect(nameNow()).toBe("Wyvern");
  db.close();
});
