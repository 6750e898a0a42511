import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { createLibraryFolder } from "../../testing/folders.ts";
import { killAtRandomMoments } from "../../testing/kill-harness.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { removeUnfinishedAssets } from "./unfinished-assets.ts";

/** Makes assets for ever, four at a time: each with a folder, a cover, and a file that was in the library before. */
const MAKE_ASSETS_FOR_EVER = `
  import { writeFile } from "node:fs/promises";
  import Database from "better-sqlite3";
  import { createAssetInsert } from "./dist/server/assets/new-asset-rows.js";
  import { storeNewAsset } from "./dist/server/assets/unfinished-assets.js";

  const [, dataDir] = process.argv;
  const DIRS = { downloads: dataDir + "/downloads", covers: dataDir + "/covers" };
  const db = new Database(dataDir + "/library.db");
  const insertAsset = createAssetInsert(db);
  let count = 0;
  const makeOne = async () => {
    const name = process.pid + "-" + ++count;
    const [folder, cover, before] = ["site_" + name, name + ".png", "before_" + name + ".stl"];
    await writeFile(DIRS.downloads + "/" + before, name);
    await storeNewAsset({ db, DIRS }, name, async (writer) => {
      await writeFile(writer.stageDirectory(DIRS.downloads + "/" + folder) + "/a.stl", name.repeat(1000));
      await writeFile(writer.stageFile(DIRS.covers + "/" + cover), name.repeat(1000));
      const files = [folder + "/a.stl", before].map((localName) => ({ name, localName, downloaded: true }));
      await writer.settle();
      writer.commit(() => insertAsset({ id: name, code: name, name, source: "site", cover, files }));
    });
  };
  await makeOne();
  console.log("started");
  await Promise.all([1, 2, 3, 4].map(async () => { for (;;) await makeOne(); }));
`;

test("after a kill, the next start leaves whole assets and what was there before, and nothing else", async () => {
  const { dataDir, dirs } = createLibraryFolder();
  writeFileSync(join(dataDir, "library.db"), openTestLibrary().serialize());
  await killAtRandomMoments({
    script: MAKE_ASSETS_FOR_EVER,
    args: [dataDir],
    longestMs: 200,
    check({ wasKilled }) {
      expect(wasKilled).toBe(true);
      const listDownloads = () => readdirSync(dirs.downloads).sort();
      const before = listDownloads().filter((name) => name.startsWith("before_"));
      const db = new Database(join(dataDir, "library.db"));
      removeUnfinishedAssets({ db, DIRS: dirs });
      const names = db.prepare<[], string>("SELECT name FROM models").pluck().all();
      db.close();
      expect(listDownloads()).toEqual([".unfinished", ...before, ...names.map((name) => `site_${name}`).sort()]);
      expect(readdirSync(join(dirs.downloads, ".unfinished"))).toEqual([]);
      expect(readdirSync(dirs.covers).sort()).toEqual(names.map((name) => `${name}.png`).sort());
      for (const name of names) {
        const files = [join(dirs.downloads, `site_${name}`, "a.stl"), join(dirs.covers, `${name}.png`)];
        for (const file of files) expect(readFileSync(file, "utf8")).toBe(name.repeat(1000));
      }
    },
  });
}, 600_000);
