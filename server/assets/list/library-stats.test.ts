import { expect, test, vi } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { readLibraryStats } from "./library-stats.ts";
import { createRecentStats } from "./recent-stats.ts";

const DAY_MS = 86_400_000;
const daysAgo = (days: number) => new Date(Date.now() - days * DAY_MS).toISOString();

function openCounted() {
  const db = openTestLibrary();
  const addCollection = db.prepare("INSERT INTO collections (id, name, type, rules) VALUES (?, ?, ?, ?)");
  addCollection.run("printed", "Printed", "normal", null);
  addCollection.run("red", "Red", "smart", '[{"field":"tag","op":"has","value":"red"}]');
  const files = [{ name: "a.stl" }];
  addAsset(db, { id: "a", source: "shop", printCount: 2, files, tags: ["red", "Big"], addedAt: daysAgo(1) });
  addAsset(db, { id: "b", source: "shop", inbox_status: "inbox", tags: ["red"], addedAt: daysAgo(8) });
  addAsset(db, { id: "c", collectionId: "printed", addedAt: daysAgo(8) });
  addAsset(db, {
    ...{ id: "trashed", deleted: true, source: "shop", printCount: 1, files, tags: ["red"] },
    ...{ collectionId: "printed", inbox_status: "inbox", addedAt: daysAgo(1) },
  });
  // What is being deleted for good is in neither place any more.
  for (const id of ["purged", "emptied"]) addAsset(db, { id, deleted: true, files, collectionId: "printed" });
  db.exec("UPDATE models SET deleted = 2 WHERE id = 'purged'; UPDATE models SET deleted = 3 WHERE id = 'emptied'");
  return db;
}

test("the library is counted without what is in the trash", () => {
  expect(readLibraryStats(openCounted())).toEqual({
    total: 3,
    printed: 1,
    withFiles: 1,
    trashCnt: 1,
    inboxCnt: 1,
    colCount: 1,
    sources: [
      { source: "shop", cnt: 2 },
      { source: "local", cnt: 1 },
    ],
    tags: [
      { tag: "red", cnt: 2 },
      { tag: "Big", cnt: 1 },
    ],
    collectionCounts: { printed: 1 },
    smartCounts: { red: 2 },
    recentCnt: 1,
  });
});

test("unreadable tags and rules cost only their own counts", () => {
  const db = openCounted();
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const addView = db.prepare("INSERT INTO collections (id, name, type, rules) VALUES (?, 'X', 'smart', ?)");
  addView.run("vague", '[{"field":"addedAfter","value":"someday"},{"field":"tag","op":"has","value":"big"}]');
  addView.run("x", "[null]");
  db.prepare("UPDATE models SET tags = 'red' WHERE id = 'c'").run();
  expect(readLibraryStats(db)).toMatchObject({
    total: 3,
    tags: [],
    smartCounts: { red: 2, vague: 1 },
    recentCnt: 1,
  });
  expect(warn).toHaveBeenCalledWith("smartCounts query error:", expect.any(TypeError));
  warn.mockRestore();
});

test("what was counted holds for five seconds", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  try {
    const db = openCounted();
    const readRecentStats = createRecentStats(db);
    await readRecentStats();
    addAsset(db, { id: "new" });
    vi.advanceTimersByTime(4999);
    expect((await readRecentStats()).total).toBe(3);
    vi.advanceTimersByTime(1);
    expect((await readRecentStats()).total).toBe(4);
  } finally {
    vi.useRealTimers();
  }
});
