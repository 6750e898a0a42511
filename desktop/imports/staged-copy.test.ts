import { appendFileSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile, putOldFile } from "../../testing/folders.ts";
import { copyLocalImportFile } from "./staged-copy.ts";

test("a large file that is saved while it is copied comes whole, and its bytes count once", async () => {
  const folder = createTestFolder();
  const source = putOldFile(join(folder, "source.stl"), Buffer.alloc(3_000_000, "old"));
  const copy = join(folder, "copy.stl");
  let isSaved = false;
  let bytes = 0;
  await copyLocalImportFile(source, copy, {
    onProgress(chunkBytes) {
      bytes += chunkBytes;
      if (!isSaved) appendFileSync(source, "the rest");
      isSaved = true;
    },
  });
  const content = readFileSync(source);
  expect(readFileSync(copy).equals(content)).toBe(true);
  expect(bytes).toBe(content.length);
});

test("a file that another program is still writing is copied when that is done", async () => {
  const folder = createTestFolder();
  const [source, copy] = [putFile(join(folder, "source.stl"), "the first half"), join(folder, "copy.stl")];
  const writtenAt = statSync(source).mtimeMs;
  const now = vi.spyOn(Date, "now").mockReturnValue(writtenAt); // it doesn't go on by itself
  onTestFinished(() => void vi.restoreAllMocks());
  const copying = copyLocalImportFile(source, copy);
  expect(await Promise.race([copying.then(() => "copied"), wait(400, "waiting")])).toBe("waiting");
  appendFileSync(source, " and the second");
  now.mockReturnValue(writtenAt + 60_000);
  await copying;
  expect(readFileSync(copy, "utf8")).toBe("the first half and the second");
});

test.runIf(process.platform === "linux")("a file that is written to all the time is refused by its name", async () => {
  const copy = copyLocalImportFile("/proc/self/status", join(createTestFolder(), "copy"));
  await expect(copy).rejects.toThrow('"status" changed while it was copied. Try again when it is saved.');
});
