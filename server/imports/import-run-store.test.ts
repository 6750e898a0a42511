/*
 * Takes the store of import runs through a run's life on test libraries: creating, starting,
 * reporting units, pausing, cancelling, finishing, failing and recovering after a restart.
 * `startRun` gives a running run with three pending units, and `completed` a receipt for it; the
 * tests change the run through the store's methods and mostly read it back with `get` or `list`.
 * The order of steps matters, as a step is allowed or refused by the state that the earlier ones
 * left. Further runs come from the same plan under another `planId`, which serves as the run's id.
 */
import { statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { type ImportReceipt, normalizeImportReceipt } from "../../common/import-contracts.ts";
import { afterUse } from "../../testing/after-use.ts";
import { addAsset } from "../../testing/assets.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { libraryOptions, openTestLibrary } from "../../testing/library.ts";
import { pretendFreeSpace } from "../../testing/system-calls.ts";
import { openLibrary } from "../db/library.ts";
import { createImportRunStore, type ReportedOutcome } from "./import-run-store.ts";

const PLAN = { planId: "run", entrypoint: "folder-scan", items: [{ key: "a" }, { key: "b" }, { key: "c" }] };

function startRun() {
  const db = openTestLibrary();
  // The asset must be there for `existingName` to come out as "Lamp" when a unit is reported as a
  // duplicate of `old`.
  addAsset(db, { id: "old", name: "Lamp" });
  const store = createImportRunStore(db);
  store.create(PLAN);
  store.start("run");
  return store;
}

function completed(): ImportReceipt {
  // Calls all units imported, whatever was reported before, so a test can see the receipt override
  // recorded outcomes.
  return normalizeImportReceipt({ plan: PLAN, items: PLAN.items.map(({ key }) => ({ key, status: "imported" })) });
}

test("a run shows how far it is, and ends with its receipt", () => {
  const store = startRun();
  store.recordItems("run", [{ itemId: "a", status: "failed", error: new Error("Disk full") }], { currentItemId: "b" });
  // This report replaces the failure of `a`, which counts once: `a` and `b` make 2 processed, `c`
  // is the 1 remaining. `duplicate` is to be stored as `reused`, and the unit outside the plan is
  // passed over despite its impossible status. Without the option, `currentItemId` goes back to
  // null.
  store.recordItems("run", [
    { itemId: "a", status: "duplicate", existingId: "old", reason: "content_match" },
    { itemId: "elsewhere", status: "no outcome at all" },
    { itemId: "b", status: "imported", id: "new" },
  ]);
  expect(store.get("run")).toMatchObject({
    status: "running",
    processed: 2,
    remaining: 1,
    currentItemId: null,
    items: [
      { itemId: "a", status: "reused", existingId: "old", existingName: "Lamp", error: null },
      { itemId: "b", status: "imported", assetId: "new" },
      { itemId: "c", status: "pending" },
    ],
  });
  expect(store.finish("run", completed())).toMatchObject({
    status: "completed",
    remaining: 0,
    receipt: { imported: 3 },
  });
  // Finishing again answers the finished run, but starting it again is refused, and a late report
  // is ignored without an error.
  expect(store.finish("run", completed())).toMatchObject({ status: "completed" });
  expect(() => store.start("run")).toThrow("Import run cannot transition from completed to running.");
  store.recordItems("run", [{ itemId: "a", status: "failed" }]);
  expect(store.list()).toMatchObject([{ runId: "run", receipt: { imported: 3 } }]);
  expect(store.get("run")?.items[0]?.status).toBe("imported");
});

test("a run names the assets that it made, unless they are in the trash or gone", () => {
  const db = openTestLibrary();
  addAsset(db, { id: "kept", name: "Lamp" });
  addAsset(db, { id: "trashed", deleted: true });
  const store = createImportRunStore(db);
  store.begin(PLAN);
  // Three cases: an asset that is there, one in the trash, and an id for which none was added.
  const made = { a: "kept", b: "trashed", c: "purged" };
  store.recordItems(
    "run",
    Object.entries(made).map(([itemId, id]) => ({ itemId, id, status: "imported" })),
  );
  expect(store.get("run")?.items.map(({ assetName }) => assetName)).toEqual(["Lamp", null, null]);
});

test("a report with one impossible outcome changes nothing", () => {
  const store = startRun();
  // The valid outcome of `a` comes first, so the test would notice if it stayed written after `b`
  // is refused.
  const report = [
    { itemId: "a", status: "imported" },
    { itemId: "b", status: "pending" },
  ];
  expect(() => store.recordItems("run", report)).toThrow("Invalid import contract");
  expect(store.get("run")).toMatchObject({ processed: 0, items: [{ status: "pending" }, {}, {}] });
});

test("stored texts tell nothing of folders and accounts", () => {
  const store = startRun();
  // The path hides the whole error of `a` behind a general text, the error of `b` keeps its type
  // in front, and `c` ends with neither its reason, which holds an address, nor its error.
  const report: ReportedOutcome[] = [
    { key: "a", status: "failed", error: "EACCES: open '/home/ann/part.stl'" },
    { key: "b", status: "failed", error: new TypeError("Not a mesh") },
    { key: "c", status: "review", reason: "see https://example.com", error: "not shown" },
  ];
  store.recordItems("run", report);
  expect(store.get("run")?.items.map(({ reason, error }) => reason ?? error)).toEqual([
    "Import item failed.",
    "TypeError: Not a mesh",
    null,
  ]);
  expect(store.fail("run", new Error("C:\\Users\\ann is full"))?.error).toBe("Import run failed.");
});

test("a cancellation ends a waiting run at once, and a running one at its next test", () => {
  const store = startRun();
  store.create({ ...PLAN, planId: "waiting" });
  expect(store.requestCancel("waiting")).toMatchObject({ status: "cancelled", finishedAt: expect.any(Number) });
  expect(store.requestCancel("run")).toMatchObject({ status: "running", cancelRequested: true });
  expect(() => store.throwIfCancelRequested("run")).toThrow(expect.objectContaining({ code: "IMPORT_CANCELLED" }));
  // The receipt says completed, but the cancellation requested before it wins.
  expect(store.finish("run", completed())).toMatchObject({
    status: "cancelled",
    receipt: { cancelReason: "user_requested" },
  });
});

test("a paused run can't complete before it goes on, but keeps what was reported", async () => {
  const store = startRun();
  store.pause("run");
  expect(() => store.finish("run", completed())).toThrow("Import run cannot transition from paused to completed.");
  // The refused `finish` still leaves its outcomes behind: 3 units are processed although the run
  // stays paused.
  expect(store.get("run")).toMatchObject({ status: "paused", processed: 3 });
  // Started before `resume` and awaited after it; awaited at once, it would hold up the very call
  // that ends the pause.
  const goesOn = store.waitWhilePaused("run", { pollMs: 1 });
  store.resume("run");
  await goesOn;
  expect(store.finish("run", completed())?.status).toBe("completed");
});

test("a cancellation wakes a paused import", async () => {
  const store = startRun();
  store.pause("run");
  const wakes = store.waitWhilePaused("run", { pollMs: 1 });
  store.requestCancel("run");
  await wakes;
  // The request alone ended the wait: the status is still paused, until `fail` turns the run into
  // a cancelled one without an error.
  expect(store.isPaused("run")).toBe(true);
  expect(store.fail("run", "late")).toMatchObject({ status: "cancelled", error: null });
});

test("after a restart no run is left running, and what it didn't reach stays open", () => {
  const store = startRun();
  store.recordItems("run", [{ key: "a", status: "imported" }]);
  for (const id of ["paused", "cancelled", "queued"]) store.create({ ...PLAN, planId: id });
  for (const id of ["paused", "cancelled"]) {
    store.start(id);
    store.pause(id);
  }
  // A paused run keeps its status when its cancellation is requested, so recovery is what ends it
  // as cancelled. `run` and `paused` have no such request and make the 2 failures; `queued` was
  // never started and stays.
  store.requestCancel("cancelled");
  expect(store.recoverInterrupted()).toEqual({ cancelled: 1, failed: 2 });
  expect(store.get("run")).toMatchObject({
    status: "failed",
    error: "Import run was interrupted by an application restart.",
    items: [{ status: "imported" }, { status: "pending" }, { status: "pending" }],
  });
  expect(store.get("paused")?.status).toBe("failed");
  expect(store.get("cancelled")).toMatchObject({ status: "cancelled", error: null });
  expect(store.get("queued")?.status).toBe("queued");
  expect(store.recoverInterrupted()).toEqual({ cancelled: 0, failed: 0 });
});

test("no run stays that nobody has started", () => {
  const db = openTestLibrary();
  const store = createImportRunStore(db);
  // Lets the row be inserted but refuses updates, so `begin` fails halfway and must take the new
  // run back.
  db.exec("CREATE TRIGGER full BEFORE UPDATE ON import_runs BEGIN SELECT RAISE(ABORT, 'disk is full'); END");
  expect(() => store.begin(PLAN)).toThrow("disk is full");
  expect(store.list()).toEqual([]);
});

test("a retry names a run that exists and isn't itself", () => {
  const store = startRun();
  expect(store.create({ ...PLAN, planId: "again" }, { retryOfRunId: "run" }).retryOfRunId).toBe("run");
  for (const retryOfRunId of ["itself", "nobody"]) {
    expect(() => store.create({ ...PLAN, planId: "itself" }, { retryOfRunId })).toThrow(
      expect.objectContaining({ code: "IMPORT_RETRY_PARENT_UNAVAILABLE" }),
    );
  }
});

test("the list begins with the newest run, and shows plug-ins their own runs only", () => {
  const store = startRun();
  store.create({ ...PLAN, planId: "theirs", actor: { type: "plugin", id: "tidier" } });
  const idsOf = (options?: Parameters<typeof store.list>[0]) => store.list(options).map(({ runId }) => runId);
  expect(idsOf()).toEqual(["theirs", "run"]);
  // A limit of -3 or 0 is expected to answer one run.
  expect(idsOf({ limit: -3 })).toEqual(["theirs"]);
  expect(idsOf({ limit: 0, status: "running" })).toEqual(["run"]);
  expect(idsOf({ actor: { type: "plugin", id: "tidier" } })).toEqual(["theirs"]);
  expect(idsOf({ actor: { type: "plugin", id: "other" } })).toEqual([]);
});

test("a run that has filled the disk ends all the same, with the room that was set aside", async () => {
  pretendFreeSpace(() => 0);
  const folder = createTestFolder();
  const spareRoom = putFile(join(folder, "spare-room"));
  const db = await openLibrary(libraryOptions(folder));
  afterUse(() => db.close());
  const runs = createImportRunStore(db);
  runs.create({ entrypoint: "folder-scan", planId: "run", items: [{ key: "unit" }] });
  runs.start("run");
  // Acts as a full disk until the spare file is empty. The file must be emptied and not deleted,
  // as `statSync` would throw for a missing one.
  db.function("need_room", () => {
    if (statSync(spareRoom).size > 0) throw Object.assign(new Error("database is full"), { code: "SQLITE_FULL" });
    return null;
  });
  // Set up after `create` and `start`, so that they don't meet it. The trigger is temporary and so
  // belongs to this connection, the one on which `need_room` is defined.
  db.exec("CREATE TEMP TRIGGER full BEFORE UPDATE ON import_runs BEGIN SELECT need_room(); END");
  expect(runs.fail("run", "No space is left.")).toMatchObject({ status: "failed", error: "No space is left." });
});
