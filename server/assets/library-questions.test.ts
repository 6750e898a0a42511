import { expect, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { createLibraryFolder, createTestFolder } from "../../testing/folders.ts";
import { libraryOptions } from "../../testing/library.ts";
import { openLibrary } from "../db/library.ts";
import { createLibraryAnswers } from "./library-answers.ts";
import { askLibrary, askLibraryForJson } from "./library-questions.ts";

async function openLargeLibrary() {
  const db = await openLibrary(libraryOptions(createTestFolder()));
  db.exec(`
    WITH RECURSIVE numbers(number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM numbers WHERE number < 6000)
    INSERT INTO models (id, name, addedAt, deleted)
    SELECT 'm' || number, 'Castle ' || number % 50, '2026-01-01', number % 9 = 0 FROM numbers
  `);
  return db;
}

/** Whether the event loop goes on before the answer is there. A thread's answer never comes within the same turn. */
async function leavesTurnToOthers(ask: () => Promise<unknown>): Promise<boolean> {
  let isAnswered = false;
  const answer = ask().then(() => {
    isAnswered = true;
  });
  await new Promise<void>((resolve) => process.nextTick(resolve));
  const wasFirst = !isAnswered;
  await answer;
  return wasFirst;
}

test("a library that is too large for the event loop is listed alike, with the change just made", async () => {
  const db = await openLargeLibrary();
  const { listModels } = createLibraryAnswers(db);
  for (const query of [{ q: "castle 7", sort: "name" }, { page: "125" }, { file_state: ["none", "local"] }]) {
    db.exec("UPDATE models SET rating = rating + 1, source = rating WHERE id = 'm7'");
    const ask = () => askLibraryForJson(db, "listModels", query);
    const answers = await Promise.all([ask(), ask(), ask()]);
    for (const answer of answers) expect(String(answer)).toBe(JSON.stringify(listModels(query)));
  }
  db.close();
});

test("one asset with thousands of files keeps nobody waiting, however few there are", async () => {
  const db = await openLibrary(libraryOptions(createTestFolder()));
  const files = Array.from({ length: 30_000 }, (_, index) => ({
    name: `${index}.stl`,
    localName: `kit/parts/${index}.stl`,
  }));
  addAsset(db, { id: "kit", versions: [{ id: "1", name: "v1", files }] });
  expect(await leavesTurnToOthers(() => askLibraryForJson(db, "listModels", {}))).toBe(true);
  db.close();
});

test("whoever asks the disk keeps nobody waiting, however small the library is", async () => {
  const db = await openLibrary(libraryOptions(createTestFolder()));
  const { dirs } = createLibraryFolder();
  expect(await leavesTurnToOthers(() => askLibrary(db, "findPlaceUsers", dirs, []))).toBe(true);
  expect(await leavesTurnToOthers(() => askLibrary(db, "listPurgedPlaces", dirs, []))).toBe(true);
  db.close();
});

test("every other question has the same answer in a thread", async () => {
  const db = await openLargeLibrary();
  const {
    listModels: _,
    findModels,
    findDuplicateNames,
    findPlaceUsers,
    listPurgedPlaces,
    ...answers
  } = createLibraryAnswers(db);
  const { dirs } = createLibraryFolder();
  db.exec("UPDATE models SET folder = 'kit' WHERE id IN ('m7', 'm9')");
  const places = [{ root: dirs.downloads, name: "kit", recursive: true }];
  expect(await askLibrary(db, "findPlaceUsers", dirs, places)).toEqual(findPlaceUsers(dirs, places));
  expect(await askLibrary(db, "listPurgedPlaces", dirs, ["m9"])).toEqual(listPurgedPlaces(dirs, ["m9"]));
  const wanted = [{ q: "castle 7" }, { limit: 3, offset: 2 }] as const;
  expect(await askLibrary(db, "findModels", ...wanted)).toEqual(findModels(...wanted));
  expect(await askLibrary(db, "findDuplicateNames", "duplicate")).toEqual(findDuplicateNames("duplicate"));
  for (const question of Object.keys(answers) as (keyof typeof answers)[]) {
    expect(await askLibrary(db, question)).toEqual(answers[question]());
  }
  db.close();
});
