import { existsSync, readdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { removeWhenFree, whenScanned, whenScannedSync } from "./held-files.ts";

const PATIENCE_MS = [0, 0, 0];

const refusals = [
  { what: "a file that is free after a moment", times: 3, code: "EPERM", answer: "done", tries: 4 },
  { what: "one that stays in use", times: 9, code: "EBUSY", answer: "EBUSY", tries: 4 },
  { what: "a full disk, where waiting doesn't help", times: 1, code: "ENOSPC", answer: "ENOSPC", tries: 1 },
];
for (const { what, times, code, answer, tries } of refusals) {
  test(`there is patience with a file that others look into: ${what}`, async () => {
    for (const patiently of [whenScanned, whenScannedSync]) {
      let tried = 0;
      const work = () => {
        if (++tried <= times) throw Object.assign(new Error(), { code });
        return "done";
      };
      const done = (async () => patiently(work, PATIENCE_MS))();
      expect([await done.catch((error) => error.code), tried]).toEqual([answer, tries]);
    }
  });
}

test("a folder goes with all that is in it, but only where that is meant, and links lead nowhere", () => {
  const folder = createTestFolder();
  const own = putFile(join(folder, "own/a.stl"));
  putFile(join(folder, "尺寸/ü/b.stl"));
  symlinkSync(join(folder, "own"), join(folder, "尺寸/link"));
  expect(() => removeWhenFree(join(folder, "尺寸"))).toThrow();
  removeWhenFree(join(folder, "尺寸"), { recursive: true });
  removeWhenFree(join(folder, "gone"), { recursive: true });
  expect([readdirSync(folder), existsSync(own)]).toEqual([["own"], true]);
});
