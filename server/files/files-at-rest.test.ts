import files from "node:fs/promises";
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { replaceCalls } from "../../testing/system-calls.ts";
import { findRestless, waitForRest } from "./files-at-rest.ts";

const times = [
  { when: "a second ago", ageMs: 1000, isRestless: true },
  { when: "in a second, by the clock of its disk", ageMs: -1000, isRestless: true },
  { when: "three seconds ago", ageMs: 3000, isRestless: false },
  { when: "in an hour, as a disk with another zone's times says", ageMs: -3_600_000, isRestless: false },
];
for (const { when, ageMs, isRestless } of times) {
  test(`a project with a file that was written ${when} ${isRestless ? "has to wait" : "can be copied"}`, () => {
    const [now, size] = [Date.now(), 1];
    vi.spyOn(Date, "now").mockReturnValue(now); // it doesn't go on by itself
    onTestFinished(() => void vi.restoreAllMocks());
    const states = [{ mtimeMs: 0, ctimeMs: now, size }, null, { mtimeMs: now - ageMs, ctimeMs: 0, size }];
    expect(findRestless(["old.stl", "gone.stl", "new.stl"], states)).toBe(isRestless ? "new.stl" : undefined);
  });
}

test("a long list of files leaves the system's four threads for files to others, too", async () => {
  let underWay = 0;
  let most = 0;
  replaceCalls(files, {
    async stat() {
      most = Math.max(most, ++underWay);
      await nextTurn();
      underWay--;
      return { size: 1, mtimeMs: 0, ctimeMs: 0 };
    },
  });
  await waitForRest(Array.from({ length: 20 }, (_, index) => `${index}.stl`));
  expect(most).toBeLessThan(4);
});
