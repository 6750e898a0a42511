import { readdirSync, rmSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import type { WatchFolderBatch } from "../../server/imports/watch/watch-folder-service.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import type { LocalApi } from "./local-api.ts";
import { importWatchedBatch } from "./watched-batch.ts";

/** A folder named Prints with two new files, and a server whose job goes through the given states. */
function openBatch(states: string[]) {
  const rootPath = createTestFolder();
  const temp = createTestFolder();
  const relativePaths = ["lamp.stl", "vases/tall.stl"];
  const absolutePaths = relativePaths.map((path) => putFile(join(rootPath, path)));
  const expected = absolutePaths.map((path) => {
    const { size, mtimeMs } = statSync(path);
    return { size, mtimeMs: Math.trunc(mtimeMs) };
  });
  const folder = { displayName: "Prints", collectionId: null } as WatchFolderBatch["folder"];
  const imported: unknown[] = [];
  const localApiJson = async (method: string, _path: string, plan?: unknown) => {
    if (method === "GET") return { status: states.shift() };
    const { folderPath } = plan as { folderPath: string };
    imported.push(basename(folderPath), ...readdirSync(folderPath, { recursive: true }).sort());
    return { jobId: "job", collection: { id: "prints", name: "Prints" } };
  };
  const batch: WatchFolderBatch = { folder, rootPath, relativePaths, absolutePaths, expected };
  const run = () => importWatchedBatch(batch, { localApiJson: localApiJson as LocalApi["localApiJson"], temp });
  return { batch, run, temp, imported, states };
}

test("new files are imported from a copy of their folder, which goes when the job has ended", async () => {
  const { run, temp, imported, states } = openBatch(["running", "done"]);
  expect(await run()).toEqual({ runId: "job", collectionId: "prints" });
  expect(imported).toEqual(["Prints", "lamp.stl", "vases", join("vases", "tall.stl")]);
  expect(states).toEqual([]);
  expect(readdirSync(temp)).toEqual([]);
});

test("a batch fails, to be tried again, when a file changes, when one has gone and when the job fails", async () => {
  const changed = openBatch([]);
  changed.batch.expected[1]!.size += 1;
  await expect(changed.run()).rejects.toMatchObject({ code: "WATCH_SOURCE_CHANGED" });
  const gone = openBatch([]);
  rmSync(gone.batch.absolutePaths[0]!);
  await expect(gone.run()).rejects.toMatchObject({ code: "ENOENT" });
  const cancelled = openBatch(["cancelled"]);
  await expect(cancelled.run()).rejects.toMatchObject({ code: "WATCH_IMPORT_FAILED" });
  for (const { temp } of [changed, gone, cancelled]) expect(readdirSync(temp)).toEqual([]);
});
