/*
 * Checks the rows of the import dock: which runs are listed and in what order, which actions each
 * one offers, and how its percentage is worked out. The runs are built by a small helper with a
 * pausable entrypoint unless a test overrides it.
 */
import { expect, test } from "vitest";
import { dockRuns, importDockActions, runPercent } from "./dock-rows.ts";
import type { ListedRun } from "./run-texts.ts";

const run = (runId: string, status: string, more: Partial<ListedRun> = {}): ListedRun => ({
  runId,
  status,
  entrypoint: "folder-scan",
  ...more,
});

test("imports that go on come first, and finished ones fill up to four rows until they are dismissed", () => {
  const runs = [
    run("a", "completed"),
    run("b", "running"),
    run("c", "failed"),
    run("d", "paused"),
    run("e", "completed"),
  ];
  const names = (list: typeof runs, dismissed: string[] = []) => dockRuns(list, dismissed).map(({ runId }) => runId);
  // Active b and d lead, then a and c; e would be the fifth row.
  expect(names(runs)).toEqual(["b", "d", "a", "c"]);
  // Dismissing a lets e move up, while b stays because a running import can't be dismissed.
  expect(names(runs, ["a", "b"])).toEqual(["b", "d", "c", "e"]);
  // Five active runs leave no room for finished ones, and h is cut as the fifth.
  expect(names([...runs, run("b", "completed"), run("f", "running"), run("g", "queued"), run("h", "running")])).toEqual(
    [...["b", "d", "f", "g"]],
  );
});

/**
 * A finished run can be dismissed even if its cancelling was requested, because that test comes
 * first.
 */
const offers: [what: ReturnType<typeof run>, actions: string[]][] = [
  [run("a", "running"), ["pause", "cancel"]],
  [run("a", "paused"), ["resume", "cancel"]],
  [run("a", "running", { entrypoint: "file-upload" }), ["cancel"]],
  [run("a", "running", { cancelRequested: true }), []],
  [run("a", "cancelled", { cancelRequested: true }), ["dismiss"]],
];
for (const [what, actions] of offers) {
  test(`a ${what.entrypoint} that is ${what.status}${what.cancelRequested ? ", to be cancelled," : ""} offers ${actions}`, () => {
    expect(importDockActions(what)).toEqual(actions);
  });
}

// Without a total there is nothing to divide by, so the status decides; 2 of 3 is 66.7, rounded to
// 67.
test("a run without items is done only when it has ended", () => {
  expect(
    [run("a", "running"), run("a", "completed"), run("a", "running", { total: 3, processed: 2 })].map(runPercent),
  ).toEqual([0, 100, 67]);
});
