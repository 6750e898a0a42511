import files, { type NoParamCallback } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { replaceCalls } from "../../testing/system-calls.ts";
import { syncContent, syncFolders } from "./disk-sync.ts";

const waits: [what: string, code: string, wait: () => Promise<void>, isFailure: boolean][] = [
  ["content on a file system without such a wait", "EINVAL", syncOneFile, false],
  ["content on a disk that was pulled out", "EIO", syncOneFile, true],
  ["names on Windows", "EPERM", () => syncFolders([createTestFolder()]), false],
  ["names on a disk that was pulled out", "EIO", () => syncFolders([createTestFolder()]), true],
];
test.each(waits)("waiting for %s: %s", async (_what, code, wait, isFailure) => {
  const fsync = (_file: number, done: NoParamCallback) => done(Object.assign(new Error(code), { code }));
  replaceCalls(files, { fsync });
  expect(await wait().then(() => null, Object)).toEqual(isFailure ? expect.objectContaining({ code }) : null);
});

function syncOneFile(): Promise<void> {
  return syncContent([putFile(join(createTestFolder(), "a.stl"))]);
}
