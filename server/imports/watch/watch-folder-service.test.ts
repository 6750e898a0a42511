import { mkdirSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { createWatchFolderService, type WatchBatchResult, type WatchFolderBatch } from "./watch-folder-service.ts";

const IMPORTED = { jobId: "job", collectionId: "prints" };

/** A service over an empty folder, polled by hand; batches are noted and succeed unless told otherwise. */
async function watchPrints({ maximumFiles = 20_000 } = {}) {
  const rootPath = join(createTestFolder(), "Prints");
  mkdirSync(rootPath);
  const statePath = join(createTestFolder(), "data", "watch-folders.json");
  const batches: WatchFolderBatch[] = [];
  const seen: string[] = [];
  let importBatch = async (): Promise<WatchBatchResult> => IMPORTED;
  const options = {
    statePath,
    maximumFiles,
    onBatch(batch: WatchFolderBatch) {
      batches.push(batch);
      return importBatch();
    },
    onStateChange: (folders: { status: string }[]) => void seen.push(...folders.map(({ status }) => status)),
  };
  const service = createWatchFolderService(options);
  const { id } = await service.add(rootPath);
  return {
    ...service,
    rootPath,
    batches,
    seen,
    id,
    put: (name: string, content = name) => putFile(join(rootPath, name), content),
    state: () => service.list()[0]!,
    whenImporting(run: typeof importBatch) {
      importBatch = run;
    },
    restart: () => createWatchFolderService(options),
    statePath,
  };
}

test("what is in a new folder is imported once two polls saw the same, and later only what changed", async () => {
  const { rootPath, put, poll, batches, seen, state, restart } = await watchPrints();
  const dragon = put("sets/dragon.stl");
  put("a.stl", "grows");
  await poll();
  put("a.stl", "grows and grows");
  await poll();
  expect(batches).toEqual([]);
  await poll();
  expect(batches).toMatchObject([
    {
      folder: { displayName: "Prints", status: "importing" },
      relativePaths: ["a.stl", "sets/dragon.stl"],
      absolutePaths: [join(rootPath, "a.stl"), dragon],
      expected: [{ size: 15 }, { size: 15 }],
    },
  ]);
  expect(batches[0]!.folder).not.toHaveProperty("rootPath");
  expect(state()).toMatchObject({ status: "watching", lastRunId: "job", collectionId: "prints", lastError: null });
  expect(seen).toEqual(["watching", "settling", "settling", "importing", "watching"]);

  rmSync(dragon);
  utimesSync(join(rootPath, "a.stl"), 1, 1);
  const restarted = restart();
  for (let polls = 0; polls < 3; polls++) await restarted.poll();
  expect(batches.slice(1)).toMatchObject([{ relativePaths: ["a.stl"] }]);
});

test("links and junk are never imported; names of every kind are", async () => {
  const { rootPath, put, poll, batches } = await watchPrints();
  for (const junk of [".DS_Store", "THUMBS.DB", "._a.stl", ".git/config", "deep/__MACOSX/a.stl"]) put(junk);
  symlinkSync(rootPath, join(rootPath, "circle"));
  symlinkSync(put("back\\slash ü 模.stl"), join(rootPath, "link.stl"));
  await poll();
  await poll();
  expect(batches.map(({ absolutePaths }) => absolutePaths)).toEqual([[join(rootPath, "back\\slash ü 模.stl")]]);
});

test("the library's own folders are left out of a watched one that holds them, also when a link leads there", async () => {
  const parent = join(createTestFolder(), "all");
  const link = join(createTestFolder(), "link");
  for (const name of ["new.stl", "library/covers/a.png", "storage/a.stl"]) putFile(join(parent, name));
  for (const name of ["next/.plivora-storage", "former/.unfinished/x", "former/a.stl"]) putFile(join(parent, name));
  symlinkSync(parent, link);
  const service = createWatchFolderService({
    statePath: join(link, "library", "watch-folders.json"),
    libraryFolders: [join(parent, "storage"), join(parent, "gone")],
    onBatch: async ({ relativePaths }) => ({ runId: relativePaths.join() }),
  });
  for (const path of [parent, link]) await service.add(path);
  await service.poll();
  await service.poll();
  expect(service.list()).toMatchObject([{ lastRunId: "new.stl" }, { lastRunId: "new.stl" }]);
});

const failures: [code: string | undefined, lastError: string][] = [
  ["WATCH_SOURCE_CHANGED", "A source file changed during copying. Plivora will retry when it is stable."],
  ["ENOSPC", "Not enough temporary disk space to import the watched files."],
  [undefined, "Watch folder import failed. Plivora will retry automatically."],
];
for (const [code, lastError] of failures) {
  test(`a batch that fails with ${code} is tried again at every poll`, async () => {
    const { put, poll, batches, state, whenImporting } = await watchPrints();
    put("a.stl");
    whenImporting(() => Promise.reject(Object.assign(new Error("no"), { code })));
    for (let polls = 0; polls < 3; polls++) await poll();
    expect(state()).toMatchObject({ status: "error", lastError });
    expect(batches).toHaveLength(2);
    whenImporting(async () => IMPORTED);
    await poll();
    expect(state()).toMatchObject({ status: "watching", lastError: null, lastRunId: "job" });
  });
}

test("a folder with too many files, or none at all any more, shows why until that is over", async () => {
  const { rootPath, put, poll, state, batches } = await watchPrints({ maximumFiles: 2 });
  for (const name of ["a.stl", "b.stl", "c.stl"]) put(name);
  await poll();
  expect(state().lastError).toBe("This watched folder exceeds the 20,000-file safety limit.");
  renameSync(rootPath, `${rootPath} moved`);
  await poll();
  expect(state().lastError).toMatch("is unavailable");
  renameSync(`${rootPath} moved`, rootPath);
  rmSync(join(rootPath, "c.stl"));
  await poll();
  await poll();
  expect(batches).toMatchObject([{ relativePaths: ["a.stl", "b.stl"] }]);
  expect(state()).toMatchObject({ status: "watching", lastError: null });
});

test("a pause starts the waiting over, also when it comes while the folder is being looked at", async () => {
  const { id, put, poll, setPaused, state, batches } = await watchPrints();
  put("a.stl");
  await poll();
  const looking = poll();
  expect(setPaused(id, true)).toMatchObject({ paused: true, status: "paused" });
  await looking;
  await poll();
  expect(state().status).toBe("paused");
  setPaused(id, false);
  await poll();
  expect(batches).toEqual([]);
  await poll();
  expect(batches).toHaveLength(1);
  expect(setPaused("gone", true)).toBeNull();
});

test("a long import holds up only its own folder, and outlives the folder's removal", async () => {
  const { id, put, poll, add, remove, list, batches, whenImporting } = await watchPrints();
  let finish = (_result: WatchBatchResult) => {};
  whenImporting(
    () =>
      new Promise((resolve) => {
        finish = resolve;
      }),
  );
  put("a.stl");
  await poll();
  const importing = poll();
  while (batches.length === 0) await new Promise(setImmediate);
  const other = createTestFolder();
  const { id: otherId } = await add(other);
  await poll();
  expect(batches).toHaveLength(1);
  expect(remove(id)).toBe(true);
  finish(IMPORTED);
  await importing;
  expect(list()).toMatchObject([{ id: otherId, status: "watching" }]);
  expect(remove(id)).toBe(false);
});

test("only a folder of the user's own can be watched, and only once", async () => {
  const { rootPath, add, list, id } = await watchPrints();
  const file = join(rootPath, "a.stl");
  writeFileSync(file, "a");
  await expect(add("/")).rejects.toThrow("Watching an entire drive is not allowed. Choose a project folder.");
  await expect(add(file)).rejects.toThrow("Choose a folder to watch.");
  await expect(add(`${rootPath}/gone`)).rejects.toMatchObject({ code: "ENOENT" });
  expect(await add(`${rootPath}/../Prints/`)).toMatchObject({ id });
  expect(list()).toHaveLength(1);
});

test("a list that can't be read isn't written anew", async () => {
  const { rootPath, statePath, restart } = await watchPrints();
  const aside = `${statePath}.aside`;
  renameSync(statePath, aside);
  mkdirSync(statePath); // a folder fails to be read, also for root
  const service = restart();
  rmSync(statePath, { recursive: true });
  renameSync(aside, statePath);
  await expect(service.add(rootPath)).rejects.toThrow("couldn't be read");
  expect(restart().list()).toHaveLength(1);
});
