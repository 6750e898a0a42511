import { readdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { backupFolder, finishPluginChanges } from "./installer-folders.ts";

test("after a cut-off installation, a version without its place comes back, and the rest goes", () => {
  const root = createTestFolder();
  const put = (folder: string, content: string) => putFile(join(folder, "main.js"), content);
  put(join(root, "updated"), "new");
  put(backupFolder(root, "updated"), "old");
  put(backupFolder(root, "un_der-way"), "old");
  put(join(root, ".__work_1/package"), "new");
  put(join(root, "__tmp_1"), "new");
  put(join(root, ".__removed_gone_1"), "gone");
  finishPluginChanges(root);
  const left = readdirSync(root).map((name) => [name, readFileSync(join(root, name, "main.js"), "utf8")]);
  expect(Object.fromEntries(left)).toEqual({ updated: "new", "un_der-way": "old" });
  finishPluginChanges(join(root, "none"));
});

test("a version that can't go back keeps no other from it", () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const root = createTestFolder();
  symlinkSync(join(root, "nowhere"), join(root, "a")); // no folder can take its place
  for (const id of ["a", "b"]) putFile(join(backupFolder(root, id), "main.js"), "old");
  finishPluginChanges(root);
  expect(readdirSync(root)).toEqual([expect.stringMatching(/^\.__backup_a_/), "a", "b"]);
});
