import { randomUUID } from "node:crypto";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, putFile } from "../../testing/folders.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { noteUnfinishedAsset, removeUnfinishedAssets } from "./unfinished-assets.ts";

test("the next start removes the files of assets that didn't get into the library, and no others", () => {
  const db = openTestLibrary();
  const { dirs: DIRS } = createLibraryFolder();
  const put = (name: string) => putFile(join(DIRS.downloads, name));
  const [uploaded, copied, stored] = [randomUUID(), randomUUID(), randomUUID()];
  const folder = `local_${copied.slice(0, 8)}_Dragon`;
  const killed = () => new Promise<void>(() => {});
  void noteUnfinishedAsset({ DIRS }, { id: uploaded }, killed);
  void noteUnfinishedAsset({ DIRS }, { id: copied, folder }, killed);
  void noteUnfinishedAsset({ DIRS }, { id: stored }, killed);
  for (const name of [`${uploaded}_0_a.stl`, `.${uploaded}_1_b.stl.part`, `${folder}/c.stl`]) put(name);
  const others = [`${stored}_0_a.stl`, "local_other/a.stl"];
  for (const name of others) put(name);
  db.prepare("INSERT INTO models (id, name) VALUES (?, 'Stored')").run(stored);

  removeUnfinishedAssets({ db, DIRS });
  expect(readdirSync(DIRS.downloads).sort()).toEqual([".unfinished", `${stored}_0_a.stl`, "local_other"].sort());
  expect(readdirSync(join(DIRS.downloads, ".unfinished"))).toEqual([]);
});
