import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { createTestFolder } from "../../testing/folders.ts";
import { killAtRandomMoments } from "../../testing/kill-harness.ts";

/** Imports one folder after the other, each with a new cover in the place of the last one. */
const IMPORT_FOR_EVER = `
  import { writeFileSync } from "node:fs";
  import Database from "better-sqlite3";
  import { createAtomicImportWriter } from "./dist/server/files/import-atomic-writer.js";

  const [, folder] = process.argv;
  const db = new Database(folder + "/library.db");
  db.exec("CREATE TABLE IF NOT EXISTS assets (folder TEXT)");
  const importOne = async (name) => {
    const writer = createAtomicImportWriter({ db, operationId: name });
    const staged = writer.stageDirectory(folder + "/files/" + name);
    writeFileSync(staged + "/a.stl", name.repeat(1000));
    writeFileSync(staged + "/b.stl", name.repeat(1000));
    writeFileSync(writer.stageFile(folder + "/files/cover.png"), name.repeat(1000));
    await writer.settle();
    writer.commit(() => db.prepare("INSERT INTO assets VALUES (?)").run(name));
  };
  await importOne("first-" + process.pid);
  console.log("started");
  for (let count = 0; ; count++) await importOne(process.pid + "-" + count);
`;

test("a killed import leaves whole assets, the cover in its place, and else only hidden files", async () => {
  const folder = createTestFolder();
  await killAtRandomMoments({
    script: IMPORT_FOR_EVER,
    args: [folder],
    longestMs: 100,
    check({ round, wasKilled }) {
      expect(wasKilled).toBe(true);
      const db = new Database(join(folder, "library.db"));
      const names = db.prepare("SELECT folder FROM assets").pluck().all() as string[];
      db.close();
      for (const name of names) {
        for (const file of ["a.stl", "b.stl"]) {
          expect(readFileSync(join(folder, "files", name, file), "utf8")).toBe(name.repeat(1000));
        }
      }
      expect(readFileSync(join(folder, "files/cover.png"), "utf8")).toMatch(/^(.+)\1{999}$/);
      // A round that ends between the last rename and the commit leaves one folder that no row knows.
      const visible = readdirSync(join(folder, "files")).filter((name) => !name.startsWith("."));
      expect(visible.length - names.length - 1).toBeLessThanOrEqual(round);
    },
  });
});
