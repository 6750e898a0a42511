import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { fingerprintLocalBuffer } from "./local-file-identity.ts";
import { createFileThread } from "./ordered-copies.ts";

/** Lists of files to copy, as "from" -> "to". */
function openFolder() {
  const folder = createTestFolder();
  const target = join(folder, "copies");
  const toCopy = (name: string) => ({ sourcePath: join(folder, name), destinationPath: join(target, name) });
  return { put: (name: string) => putFile(join(folder, name), name), toCopy, list: () => readdirSync(target).sort() };
}

test("a file that can't be copied ends its own list only", async () => {
  const { put, toCopy, list } = openFolder();
  for (const name of ["a", "bb", "ccc", "dddd"]) put(name);
  const { copyFiles, measureFiles } = createFileThread(async () => {});
  const copied = await Promise.all(
    [["a"], ["bb", "missing", "ccc"], ["dddd"]].map((names) => copyFiles(names.map(toCopy))),
  );
  expect(copied).toEqual([
    { sizesBytes: [1] },
    { sizesBytes: [2], failure: expect.objectContaining({ code: "ENOENT", syscall: "open" }) },
    { sizesBytes: [4] },
  ]);
  expect(list()).toEqual(["a", "bb", "dddd"]);
  expect(await measureFiles(["bb", "missing"].map((name) => toCopy(name).sourcePath))).toMatchObject([
    { state: { size: 2 }, fingerprint: fingerprintLocalBuffer("bb") },
    { state: null, fingerprint: null },
  ]);
});

test("whatever waits at a check point that fails isn't copied, and what is asked for later is", async () => {
  const { put, toCopy, list } = openFolder();
  for (const name of ["a", "b", "c"]) put(name);
  let isCancelled = true;
  const { copyFiles } = createFileThread(async () => {
    if (isCancelled) throw new Error("cancelled");
  });
  const outcomes = await Promise.allSettled([copyFiles([toCopy("a")]), copyFiles([toCopy("b")])]);
  expect(outcomes.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  isCancelled = false;
  await copyFiles([toCopy("c")]);
  expect(list()).toEqual(["c"]);
});
