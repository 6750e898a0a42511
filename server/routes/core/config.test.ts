import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { createLibraryFolder, createTestFolder, putFile } from "../../../testing/folders.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { requireStorageDisk } from "../../assets/places/storage-folder.ts";
import { removeUnfinishedAssets } from "../../assets/unfinished-assets.ts";
import { createConfigStore } from "../../core/config.ts";
import { createSecretStore } from "../../core/secret-store.ts";
import { registerConfigRoutes } from "./config.ts";

async function startSettings({ inMemory = true } = {}) {
  const { dataDir, dirs } = createLibraryFolder();
  const db = openTestLibrary();
  const configPath = join(dataDir, "config.json");
  const secretStore = createSecretStore({ dataDir, inMemory });
  const store = createConfigStore({ configPath, secretStore });
  const address = await serveRoutes((app) =>
    registerConfigRoutes(app, {
      ...store,
      secretStore,
      db,
      DIRS: dirs,
      DATA_DIR: dataDir,
      localOnly: (_req, _res, next) => next(),
    }),
  );
  const save = async (body: unknown) => {
    const headers = { "Content-Type": "application/json" };
    const response = await fetch(`${address}/api/settings`, { method: "POST", headers, body: JSON.stringify(body) });
    return { status: response.status, body: await response.json() };
  };
  const show = async () => (await fetch(`${address}/api/settings`)).json();
  return { ...store, db, dirs, dataDir, configPath, save, show };
}

test("a saved agent key is never shown, and survives when the settings come back as shown", async () => {
  const { save, show, readConfig, configPath } = await startSettings();
  expect(await save({ mcpApiKey: "agent-key", coversDir: "/elsewhere", closeAction: "quit" })).toEqual({
    status: 200,
    body: { ok: true, credentialStorage: "test-memory" },
  });
  const shown = await show();
  expect(shown).toMatchObject({ mcpApiKey: "***", mcpApiKeySet: true, closeAction: "quit", lanEnabled: false });
  await save(shown);
  expect(readConfig().mcpApiKey).toBe("agent-key");
  expect(readFileSync(configPath, "utf8")).not.toMatch(/agent-key|coversDir/);
});

test("a key that can't be kept safely is refused, and nothing of the request is stored", async () => {
  const { save, configPath } = await startSettings({ inMemory: false });
  const { status, body } = await save({ lanEnabled: true, mcpApiKey: "agent-key" });
  expect([status, body]).toEqual([503, { error: expect.stringContaining("storage is unavailable") }]);
  expect(existsSync(configPath)).toBe(false);
});

test("a downloads folder that no later start could use is refused", async () => {
  const { save, dataDir, readConfig } = await startSettings();
  const file = putFile(join(dataDir, "file"));
  const unmakeable = process.platform === "linux" ? ["/proc/new/folder"] : [];
  for (const downloadsDir of [5, false, "relative", file, join(file, "below"), ...unmakeable]) {
    expect(await save({ downloadsDir, lanEnabled: true })).toMatchObject({ status: 400 });
  }
  expect(readConfig()).toEqual({ proxy: "" });
  for (const downloadsDir of [join(dataDir, "new", "folder"), "", null]) {
    expect(await save({ downloadsDir })).toMatchObject({ status: 200 });
    expect(readConfig().downloadsDir).toBe(downloadsDir);
  }
});

test("the user's own files never become the library's: only an empty folder or one that it has used is taken", async () => {
  const { save, readConfig, db, dirs, dataDir } = await startSettings();
  addAsset(db, { id: "a", folder: "local_1_Ring", deleted: true });
  addAsset(db, { id: "b", folder: "Ring", syncState: "reanchored" });
  const outside = createTestFolder();
  const folderWith = (name: string, ...files: string[]) => {
    for (const file of files) putFile(join(outside, name, file), file);
    return join(outside, name);
  };
  const link = join(outside, "link");
  symlinkSync(dirs.downloads, link);
  putFile(join(dirs.downloads, "a.stl"));

  const refused = [
    folderWith("originals", "Ring.stl"),
    folderWith("originals in a folder that was chosen once", ".plivora-storage", "Ring.stl"),
    folderWith("named like a found folder", "Ring/Ring.stl"),
    dataDir,
    dirname(dataDir),
    dirs.covers,
    join(dirs.metadata, "new"),
    join(link, "new"),
  ];
  const before = [outside, dataDir].map(listAll);
  for (const downloadsDir of refused) {
    const answer = { status: 400, body: { code: "STORAGE_FOLDER_UNSUITABLE" } };
    expect(await save({ downloadsDir }), downloadsDir).toMatchObject(answer);
  }
  expect([outside, dataDir].map(listAll)).toEqual(before);
  expect(readConfig().downloadsDir).toBeUndefined();

  mkdirSync(join(outside, "empty"));
  const moved = folderWith("moved", "local_1_Ring/Ring.stl", "other");
  const used = folderWith("used", ".unfinished/x", "a.stl");
  const chosen = folderWith("chosen", ".plivora-storage");
  const taken = [join(outside, "empty"), join(outside, "new"), chosen, moved, used, `${dirs.downloads}/`, link];
  for (const downloadsDir of taken) expect(await save({ downloadsDir }), downloadsDir).toMatchObject({ status: 200 });
});

test("notes that came along with somebody else's files don't let the next start delete what lies beside them", async () => {
  const { save, db, dirs } = await startSettings();
  const folder = createTestFolder();
  const note = JSON.stringify({ place: "downloads", name: "letters" });
  const letter = putFile(join(folder, "letters/1.txt"));
  putFile(join(folder, ".unfinished/x"), note);
  expect(await save({ downloadsDir: folder })).toMatchObject({ status: 200 });
  removeUnfinishedAssets({ db, DIRS: { ...dirs, downloads: folder } });
  expect(existsSync(letter)).toBe(true);

  const own = putFile(join(dirs.downloads, ".unfinished/x"), note);
  expect(await save({ downloadsDir: `${dirs.downloads}/` })).toMatchObject({ status: 200 });
  expect(existsSync(own), "the folder in use keeps its own").toBe(true);
});

test("an empty storage folder stands for a missing disk, unless it was chosen and isn't filled yet", async () => {
  const { save, db, dirs, dataDir } = await startSettings();
  const folder = join(createTestFolder(), "disk");
  const library = { db, DATA_DIR: dataDir, DIRS: { ...dirs, downloads: folder, covers: join(folder, "for/covers") } };
  const start = () => requireStorageDisk(library, folder);
  const refused = expect.objectContaining({ code: "ENOENT", setting: "downloadsDir" });
  for (const name of ["lost+found", ".Trash-0/files"]) mkdirSync(join(folder, name), { recursive: true });
  putFile(join(folder, ".DS_Store"));
  expect(start, "nothing is missing as long as the library lists no files").not.toThrow();
  addAsset(db, { id: "far", files: [{ name: "far.stl", url: "https://example.com" }] });
  expect(start).not.toThrow();
  addAsset(db, { id: "a", deleted: true, files: [{ name: "a.stl", localName: "a.stl", downloaded: true }] });
  expect(start).toThrow(refused);

  expect(await save({ downloadsDir: folder }), "a disk that was just formatted").toMatchObject({ status: 200 });
  expect(start).not.toThrow();
  rmSync(join(folder, ".plivora-storage"));
  mkdirSync(library.DIRS.covers, { recursive: true }); // a start has made it before it looked
  expect(start).toThrow(refused);
  mkdirSync(join(folder, ".unfinished"));
  expect(start, "the user has deleted all files by hand").not.toThrow();
  for (const chosen of [undefined, dirs.downloads]) {
    expect(() => requireStorageDisk({ ...library, DIRS: dirs }, chosen), "it is on no other disk").not.toThrow();
  }
});

const listAll = (folder: string) => readdirSync(folder, { recursive: true }).sort();
