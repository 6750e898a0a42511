import { appendFileSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { copyLocalImportFile } from "./staging.ts";

test("a large file that is saved while it is copied comes whole, and its bytes count once", async () => {
  const folder = createTestFolder();
  const source = putFile(join(folder, "source.stl"), Buffer.alloc(3_000_000, "old"));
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

test.runIf(process.platform === "linux")("a file that is written to all the time is refused by its name", async () => {
  const copy = copyLocalImportFile("/proc/self/status", join(createTestFolder(), "copy"));
  await expect(copy).rejects.toThrow('"status" changed while it was copied. Try again when it is saved.');
});
