import { expect, test } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import { withRareCheckpoints } from "./rare-checkpoints.ts";

test("checkpoints are rare until the last of several works has ended, also when one fails", async () => {
  const db = openTestLibrary();
  const readPages = () => db.pragma("wal_autocheckpoint", { simple: true });
  const usual = readPages();
  let endFirst = () => {};
  const first = withRareCheckpoints(db, () => new Promise((end) => (endFirst = end)));
  const second = withRareCheckpoints(db, () => Promise.reject(new Error("broken")));
  await expect(second).rejects.toThrow("broken");
  expect(readPages()).toBeGreaterThan(Number(usual));
  endFirst();
  await first;
  expect(readPages()).toBe(usual);
});
