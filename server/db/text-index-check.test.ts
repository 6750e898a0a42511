import { expect, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { createTestFolder } from "../../testing/folders.ts";
import { libraryOptions } from "../../testing/library.ts";
import { openLibrary } from "./library.ts";
import { reconcileDatabaseIndexes } from "./rebuild-index.ts";
import { isTextIndexSound } from "./text-index-check.ts";

test("a text index that has missed a change is found out, and made anew", async () => {
  const db = await openLibrary(libraryOptions(createTestFolder()));
  const find = db.prepare("SELECT COUNT(*) FROM models_fts WHERE models_fts MATCH ?").pluck();
  for (const id of ["dragon", "castle", "龙城堡"]) addAsset(db, { id, name: id, notes: null as never });
  db.exec(
    "UPDATE models SET name = 'tower', notes = 'high' WHERE id = 'castle'; DELETE FROM models WHERE id = 'dragon'",
  );
  expect(isTextIndexSound(db)).toBe(true);

  const trigger = db.prepare("SELECT sql FROM sqlite_schema WHERE name = 'models_fts_au'").pluck().get() as string;
  db.exec(`DROP TRIGGER models_fts_au; UPDATE models SET name = 'bridge' WHERE id = 'castle'; ${trigger}`);
  expect([isTextIndexSound(db), find.get("bridge")]).toEqual([false, 0]);
  reconcileDatabaseIndexes(db);
  expect([isTextIndexSound(db), find.get("bridge"), find.get("tower")]).toEqual([true, 1, 0]);
  db.close();
});
