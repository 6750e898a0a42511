/*
 * Tests the backups against a real SQLite database in write-ahead mode, in a test folder.
 * `openBackups` sets up the database and returns the functions under test with helpers: `keep`
 * plants files whose names matter rather than their content, and `modelsIn` opens a copy to show
 * that it is a usable database. Where names or ages count, the clock is set before the backup is
 * asked for, since the file names are made from it.
 */
import { readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { createBackups } from "./backups.ts";

function openBackups() {
  const folder = createTestFolder();
  const backupDir = join(folder, "backups");
  const db = new Database(join(folder, "plivora.db"));
  db.pragma("journal_mode = WAL");
  db.exec("CREATE TABLE models (name TEXT); INSERT INTO models VALUES ('Cube')");
  onTestFinished(() => void db.close());
  const appLog = vi.fn();
  const keep = (...names: string[]) => {
    for (const name of names) putFile(join(backupDir, name));
  };
  const modelsIn = (name: string) => {
    const copy = new Database(join(backupDir, name), { readonly: true });
    try {
      return copy.prepare("SELECT name FROM models").pluck().all();
    } finally {
      copy.close();
    }
  };
  return { ...createBackups({ db, backupDir, appLog }), backupDir, appLog, keep, modelsIn };
}

/** Stops the clock, not the timers. */
function setToday(time: string) {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(time) });
  onTestFinished(() => void vi.useRealTimers());
}

test("the first start of a day adds a copy and keeps the seven newest daily ones; the second changes nothing", async () => {
  const { doBackup, appLog, backupDir, keep, modelsIn } = openBackups();
  setToday("2026-02-01T10:00:00Z");
  const daily = [24, 25, 26, 27, 28, 29, 30, 31].map((day) => `plivora_202601${day}.db`);
  keep(...daily, "plivora_manual_2026-01-01T08-00-00.db", "plivora_20260131.db.partial");
  await doBackup();
  // Eight daily copies and the new one make nine, so the two oldest, of the 24th and 25th, go. The
  // manual copy isn't counted among the seven, and the partial file is removed.
  const expected = [...daily.slice(2), "plivora_20260201.db", "plivora_manual_2026-01-01T08-00-00.db"];
  expect(readdirSync(backupDir).sort()).toEqual(expected);
  expect(modelsIn("plivora_20260201.db")).toEqual(["Cube"]);

  keep("plivora_20260101.db", "plivora_manual_2.db.partial", "plivora_manual_2.db.partial-journal");
  await doBackup();
  // Three files join the eight, and nine remain: the two unfinished ones are cleared away, while
  // the old daily copy stays although it is an eighth, because today's copy exists already.
  expect(readdirSync(backupDir)).toHaveLength(expected.length + 1);
  expect(appLog).not.toHaveBeenCalled();
});

test("a clock that was ahead for a week leaves the copies made since alone", async () => {
  const { doBackup, backupDir, keep } = openBackups();
  setToday("2026-02-01T10:00:00Z");
  keep(...[1, 2, 3, 4, 5, 6, 7].map((day) => `plivora_2026030${day}.db`));
  await doBackup();
  setToday("2026-02-02T10:00:00Z");
  await doBackup();
  // Going by the dates in the names alone, the seven from March would be the newest and the copies
  // of February would be dropped at once. Both are kept, so five from March are left.
  expect(readdirSync(backupDir)).toHaveLength(7);
  expect(readdirSync(backupDir)).toEqual(expect.arrayContaining(["plivora_20260201.db", "plivora_20260202.db"]));
});

test("of two copies asked for in the same second the first succeeds and the second fails", async () => {
  const { backUpNow, listBackups, keep } = openBackups();
  setToday("2026-02-01T10:11:12Z");
  keep("plivora_20260131.db");
  const file = "plivora_manual_2026-02-01T10-11-12.db";
  // Manual names go down to the second, so both calls want the same file. Waiting for both to
  // settle lets the rejection be examined like the success.
  const [first, second] = await Promise.allSettled([backUpNow(), backUpNow()]);
  expect(first).toEqual({ status: "fulfilled", value: { file, size: expect.any(Number) } });
  expect(second).toMatchObject({ status: "rejected", reason: { message: expect.stringContaining(file) } });
  expect(listBackups()).toMatchObject([
    { name: file, ts: "manual_2026-02-01T10-11-12" },
    { name: "plivora_20260131.db", size: 7, ts: "20260131" },
  ]);
});

test("a copy that can't be made says why", async () => {
  const { backUpNow, keep, backupDir } = openBackups();
  keep("kept.db");
  writeFileSync(join(backupDir, "..", "plivora.db"), "no database ".repeat(1000));
  // The log still holds intact pages of the database, which a new connection could read instead of
  // the overwritten file.
  rmSync(join(backupDir, "..", "plivora.db-wal"));
  await expect(backUpNow()).rejects.toThrow("file is not a database");
  // The failed attempt leaves no partial file behind.
  expect(readdirSync(backupDir)).toEqual(["kept.db"]);
});

test("a daily copy that can't be made ends up in the application log", async () => {
  const { doBackup, listBackups, appLog } = openBackups();
  // No file was planted, so the backup folder doesn't exist yet and the copy fails with ENOENT.
  // Unlike `backUpNow`, this call resolves all the same and leaves the failure to the log.
  await doBackup();
  expect(appLog).toHaveBeenCalledExactlyOnceWith("error", expect.stringMatching(/^Backup: ENOENT/));
  expect(listBackups()).toEqual([]);
});
