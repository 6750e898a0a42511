import { expect, test } from "vitest";
import { createTestFolder } from "../../../testing/folders.ts";
import { libraryOptions } from "../../../testing/library.ts";
import { openLibrary } from "../../db/library.ts";
import { createModelList } from "./model-list.ts";
import { createModelListAnswer } from "./model-list-answer.ts";

test("a library that is too large for the event loop is listed alike, with the change just made", async () => {
  const db = await openLibrary(libraryOptions(createTestFolder()));
  db.exec(`
    WITH RECURSIVE numbers(number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM numbers WHERE number < 6000)
    INSERT INTO models (id, name, addedAt) SELECT 'm' || number, 'Castle ' || number % 50, '2026-01-01' FROM numbers
  `);
  const answer = createModelListAnswer(db);
  const list = createModelList(db);
  for (const query of [{ q: "castle 7", sort: "name" }, { page: "125" }, { file_state: ["none", "local"] }]) {
    db.exec("UPDATE models SET rating = rating + 1, source = rating WHERE id = 'm7'");
    const answers = await Promise.all([answer(query), answer(query), answer(query)]);
    for (const text of answers) expect(JSON.parse(text)).toEqual(JSON.parse(JSON.stringify(list(query))));
  }
  db.close();
});
