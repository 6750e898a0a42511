import { readdirSync, rmSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import type { WatchFolderBatch } from "../../server/imports/watch/watch-folder-service.ts";
import { createTestFolder, putOldFile } from "../../testing/folders.ts";
import type { LocalApi } from "./local-api.ts";
import { cutIntoPortions, importWatchedBatch } from "./watched-batch.ts";

interface Job {
  status: string;
  failed?: number;
}

/** A folder named Prints with two new files, and a server whose job goes through the given states. */
function openBatch(states: Job[]) {
  const rootPath = createTestFolder();
  const temp = createTestFolder();
  const relativePaths = ["lamp.stl", "vases/tall.stl"];
  const absolutePaths = relativePaths.map((path) => putOldFile(join(rootPath, path)));
  const expected = absolutePaths.map((path) => {
    const { size, mtimeMs } = statSync(path);
    return { size, mtimeMs: Math.trunc(mtimeMs) };
  });
  const folder = { displayName: "Prints", collectionId: null } as WatchFolderBatch["folder"];
  const imported: unknown[] = [];
  const collections: unknown[] = [];
  const localApiJson = async (method: string, _path: string, plan?: unknown) => {
    if (method === "GET") return states.shift();
    const { folderPath, collectionId } = plan as Record<string, string>;
    collections.push(collectionId);
    if (collectionId === "deleted") throw Object.assign(new Error("gone"), { code: "COLLECTION_NOT_FOUND" });
    imported.push(basename(folderPath!), ...readdirSync(folderPath!, { recursive: true }).sort());
    return { jobId: "job", collection: { id: "prints", name: "Prints" } };
  };
  const batch: WatchFolderBatch = { folder, rootPath, relativePaths, absolutePaths, expected };
  const folders = { temp, data: temp };
  const run = () => importWatchedBatch(batch, { localApiJson: localApiJson as LocalApi["localApiJson"], folders });
  return { batch, run, temp, imported, collections, states };
}

test("new files are imported from a copy of their folder, which goes when the job has ended", async () => {
  const { run, temp, imported, states } = openBatch([{ status: "running" }, { status: "done" }]);
  expect(await run()).toEqual({ runId: "job", collectionId: "prints" });
  expect(imported).toEqual(["Prints", "lamp.stl", "vases", join("vases", "tall.stl")]);
  expect(states).toEqual([]);
  expect(readdirSync(temp)).toEqual([]);
});

test("a collection that was deleted since is made again", async () => {
  const { batch, run, collections } = openBatch([{ status: "done" }]);
  batch.folder.collectionId = "deleted";
  expect(await run()).toEqual({ runId: "job", collectionId: "prints" });
  expect(collections).toEqual(["deleted", null]);
});

test("more files than an import takes come in portions, and no project is cut", () => {
  const files = ["a.stl", "b.stl", "kit/1", "kit/2", "kit/in/3", "large/1", "large/2", "large/3", "large/4", "large/5"];
  const portions = cutIntoPortions(
    files.map((relativePath) => ({ relativePath })),
    4,
  );
  expect(portions.map((portion) => portion.length)).toEqual([2, 3, 5]);
  expect(portions.flat().map(({ relativePath }) => relativePath)).toEqual(files);
});

test("projects whose names are one on the disk of the copies don't come in together", () => {
  const files = ["Kit/a.stl", "Lamp.stl", "kit/b.stl", "lamp.stl", "W\u00fcrfel/a.stl", "Wu\u0308rfel/b.stl"];
  const portions = cutIntoPortions(files.map((relativePath) => ({ relativePath })));
  expect(portions.map((portion) => portion.map(({ relativePath }) => files.indexOf(relativePath)))).toEqual([
    [0, 1],
    [2, 3, 4],
    [5],
  ]);
});

test.runIf(process.platform === "linux")("a file that is written to all the time is waited for", async () => {
  const { batch, run } = openBatch([]);
  Object.assign(batch, { rootPath: "/proc/self", relativePaths: ["status"], absolutePaths: ["/proc/self/status"] });
  await expect(run()).rejects.toMatchObject({ code: "WATCH_SOURCE_CHANGED" });
});

test("a batch fails, to be tried again, when a file changes or has gone and when one isn't imported", async () => {
  const changed = openBatch([]);
  changed.batch.expected[1]!.size += 1;
  await expect(changed.run()).rejects.toMatchObject({ code: "WATCH_SOURCE_CHANGED" });
  const gone = openBatch([]);
  rmSync(gone.batch.absolutePaths[0]!);
  await expect(gone.run()).rejects.toMatchObject({ code: "ENOENT" });
  const cancelled = openBatch([{ status: "cancelled" }]);
  const incomplete = openBatch([{ status: "done", failed: 1 }]);
  for (const { run } of [cancelled, incomplete])
    await expect(run()).rejects.toMatchObject({ code: "WATCH_IMPORT_FAILED" });
  for (const { temp } of [changed, gone, cancelled, incomplete]) expect(readdirSync(temp)).toEqual([]);
});
