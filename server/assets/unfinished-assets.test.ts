import { randomUUID } from "node:crypto";
import {
  existsSync,
  linkSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { createLibraryFolder, createTestFolder, putFile } from "../../testing/folders.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { type AtomicImportWriter, hiddenPaths } from "../files/import-atomic-writer.ts";
import { fingerprintLocalBuffer } from "../files/local-file-identity.ts";
import { createAssetServices } from "./asset-services.ts";
import { purgeAssets } from "./trash/asset-purge.ts";
import {
  folderBeginning,
  removeUnfinishedAssets,
  type StagedAsset,
  storeNewAsset,
  storeStagedAssets,
} from "./unfinished-assets.ts";
import { noteFile, openNotedWriter } from "./unfinished-notes.ts";

const NOTHING_LEFT = { downloads: [".unfinished"], notes: [], covers: [] };

function openLibraryFolder() {
  const db = openTestLibrary();
  const { dirs: DIRS } = createLibraryFolder();
  const downloaded = (name: string) => join(DIRS.downloads, name);
  const cover = (name: string) => join(DIRS.covers, name);
  return { db, DIRS, downloaded, cover, startAgain, list, endWithin };

  function startAgain() {
    removeUnfinishedAssets({ db, DIRS });
    return list();
  }

  function list() {
    const [downloads, notes, covers] = [DIRS.downloads, downloaded(".unfinished"), DIRS.covers].map((folder) =>
      readdirSync(folder).sort(),
    );
    return { downloads, notes, covers };
  }

  /** The process ends when the work is done, before anything that comes after it. */
  function endWithin(work: (writer: AtomicImportWriter) => void | Promise<void>, id: string = randomUUID()) {
    return new Promise<void>((resolve, reject) => {
      const end = storeNewAsset({ db, DIRS }, id, async (writer) => {
        await work(writer);
        resolve();
        return new Promise<void>(() => {});
      });
      end.catch(reject);
    });
  }
}

test("after a crash, what was new stays exactly when a row names it, whatever its name", async () => {
  const { db, downloaded, cover, startAgain, endWithin } = openLibraryFolder();
  putFile(downloaded("browser.stl"), "was there before");
  putFile(cover("old.png"), "was there before");
  await endWithin((writer) => {
    writer.stageDirectory(downloaded("site_1_Dragon")); // which the next import gets first
    for (const name of ["castle.stl", "browser-1", "site_2_Castle"]) writer.stageFile(downloaded(name));
    putFile(downloaded("castle.stl"));
    putFile(downloaded("site_2_Castle/tower.stl"));
    writeFileSync(writer.stageFile(cover("old.png")), "new picture");
    putFile(`${writer.stageFile(cover("castle.png"))}.part`, "half a download");
    putFile(cover("castle.png"));
  });
  await endWithin(async (writer) => {
    writer.stageDirectory(downloaded("site_1_Dragon"));
    writer.stageDirectory(downloaded("browser-1"));
    writeFileSync(writer.stageFile(cover("dragon.png")), "picture");
    await writer.settle();
    writer.commit(() => {
      addAsset(db, { id: "dragon", folder: "site_1_Dragon", cover: "dragon.png" });
      addAsset(db, { id: "files", files: [{ name: "1.stl", localName: join("browser-1", "1.stl") }] });
    });
  });
  putFile(downloaded(".unfinished/damaged"), '{"place":"downl');

  expect(startAgain()).toEqual({
    downloads: [".unfinished", "browser-1", "browser.stl", "site_1_Dragon"],
    notes: [],
    covers: ["dragon.png", "old.png"],
  });
});

test("notes in a library that a stranger has sent reach nothing outside of its folders, and keep no start from succeeding", () => {
  const { db, DIRS, downloaded, startAgain } = openLibraryFolder();
  const outside = createTestFolder();
  const others = putFile(join(outside, "letters/1.txt"));
  const staged = putFile(join(outside, ".letters.1.part"));
  for (const name of ["link", "versions"]) symlinkSync(outside, downloaded(name));
  addAsset(db, { id: "climbing", folder: "../letters" });
  const names = ["link/letters", join("..", "metadata"), ".", "", 5];
  const notes = [null, 5, { place: "metadata", name: "a" }, ...names.map((name) => ({ place: "downloads", name }))];
  const text = notes.map((note) => JSON.stringify(note)).join("\n");
  for (const operation of ["1", "climbing"]) putFile(downloaded(`.unfinished/${operation}`), text);
  expect(startAgain()).toMatchObject({ downloads: [".unfinished", "link", "versions"], notes: [] });
  expect([others, staged, DIRS.metadata].every(existsSync)).toBe(true);

  rmdirSync(downloaded(".unfinished"));
  symlinkSync(dirname(others), downloaded(".unfinished"));
  startAgain();
  expect(existsSync(others)).toBe(true);
});

test("after a crash, what was kept of a saved version stays", async () => {
  const { downloaded, startAgain, endWithin } = openLibraryFolder();
  const version = downloaded("kit/versions/0a1b2c3d_v1");
  await endWithin(async (writer) => {
    putFile(join(writer.stageDirectory(version), "a.stl"));
    await writer.settle();
    writer.commit(() => {});
  });
  startAgain();
  expect(readdirSync(version)).toEqual(["a.stl"]);
});

test("notes that couldn't be removed take nothing along that was left of an asset deleted for good", async () => {
  const { db, DIRS, downloaded, startAgain, endWithin } = openLibraryFolder();
  const work = async (writer: AtomicImportWriter) => {
    putFile(join(writer.stageDirectory(downloaded("kit")), "a.stl"));
    await writer.settle();
    const files = [{ name: "a.stl", localName: "a.stl", downloaded: true }];
    writer.commit(() => addAsset(db, { id: "a", folder: "kit", files, deleted: true }));
  };
  await endWithin(work, "a");
  const ownWork = putFile(downloaded("kit/print.gcode"), "saved by a slicer");
  await purgeAssets({ db, DIRS, deleteMetadata: () => {} }, ["a"]);
  startAgain();
  expect([existsSync(downloaded("kit/a.stl")), existsSync(ownWork)]).toEqual([false, true]);
});

test("after a power failure that takes back the last renames, the rows still find what they name", async () => {
  const { db, downloaded, cover, list, startAgain, endWithin } = openLibraryFolder();
  await endWithin((writer) => {
    const staged = writer.stageDirectory(downloaded("site_Castle"));
    renameSync(staged, staged.replace(/part$/, "PART")); // as it is called on Windows for a moment
  }, "castle");
  await endWithin(async (writer) => {
    putFile(join(writer.stageDirectory(downloaded("site_Dragon")), "a.stl"), "mesh");
    writeFileSync(writer.stageFile(cover("dragon.png")), "picture");
    await writer.settle();
    expect(list().covers).toEqual(["dragon.png"]); // a file's name isn't taken back: it was on the disk before the rows
    writer.commit(() => addAsset(db, { id: "dragon", folder: "site_Dragon", cover: "dragon.png" }));
  }, "dragon");
  renameSync(downloaded("site_Dragon"), hiddenPaths(downloaded("site_Dragon"), "dragon").temporaryPath);
  for (const id of ["castle", "dragon"]) writeFileSync(downloaded(`.unfinished/${id}`), ""); // nobody waits for notes
  expect(startAgain()).toEqual({ downloads: [".unfinished", "site_Dragon"], notes: [], covers: ["dragon.png"] });
  expect(readFileSync(downloaded("site_Dragon/a.stl"), "utf8")).toBe("mesh");
});

test("after a power failure that takes notes, or the last of them, nothing stays that was staged", async () => {
  const { downloaded, startAgain, endWithin } = openLibraryFolder();
  const [version, upload] = [randomUUID(), randomUUID()];
  await endWithin((writer) => {
    putFile(join(writer.stageDirectory(downloaded("versions/0a1b2c3d_v1")), "a.stl"));
  }, version);
  await endWithin((writer) => {
    for (const name of ["a.stl", "b.stl"]) writeFileSync(writer.stageFile(downloaded(name)), "solid");
  }, upload);
  const [firstNote] = readFileSync(downloaded(`.unfinished/${upload}`), "utf8").split("\n");
  writeFileSync(downloaded(`.unfinished/${upload}`), firstNote!);
  writeFileSync(downloaded(`.unfinished/${version}`), "");
  expect(startAgain().downloads).toEqual([".unfinished", "versions"]);
  expect(readdirSync(downloaded("versions"))).toEqual([]);
});

test("after a power failure that takes back the rows of an import, its folders go, and no others", () => {
  const { db, downloaded, startAgain } = openLibraryFolder();
  const [lost, stored, other] = [randomUUID(), randomUUID(), randomUUID()];
  const folderOf = (id: string) => `${folderBeginning(id)}Dragon`;
  for (const id of [lost, stored, other]) putFile(downloaded(`${folderOf(id)}/a.stl`));
  addAsset(db, { id: stored, folder: folderOf(stored) });
  for (const id of [lost, stored]) putFile(downloaded(`.unfinished/${id}`), ""); // nobody waits for notes
  const left = [".unfinished", folderOf(stored), folderOf(other)].sort();
  expect(startAgain()).toMatchObject({ downloads: left, notes: [] });
});

test("files of assets that a backup of the catalogue lacks stay for their sidecars", async () => {
  const { DIRS, downloaded, startAgain, endWithin } = openLibraryFolder();
  const id = randomUUID();
  await endWithin(async (writer) => {
    putFile(join(writer.stageDirectory(downloaded("dragon")), "a.stl"));
    await writer.settle();
    writer.commit(() => {});
  }, id);
  const sidecar = putFile(join(DIRS.metadata, `${id}.json`), "{}");
  const notes = readFileSync(downloaded(`.unfinished/${id}`));
  expect(startAgain()).toMatchObject({ downloads: [".unfinished", "dragon"], notes: [] });

  for (const leftByPowerFailure of ["", "\0\0"]) {
    putFile(sidecar, leftByPowerFailure);
    putFile(downloaded("dragon/a.stl"));
    putFile(downloaded(`.unfinished/${id}`), notes);
    expect(startAgain()).toMatchObject({ downloads: [".unfinished"], notes: [] });
    expect(existsSync(sidecar)).toBe(false);
  }
});

test("after a crash, rows tell of a replaced file what is there, and a file whose rows are gone goes too", () => {
  const { db, DIRS, downloaded, startAgain } = openLibraryFolder();
  const { getModelById } = createAssetServices({ db, DIRS });
  const entry = (localName: string) => ({ name: localName, localName, size: 3, downloaded: true });
  const files = ["note.txt", "vase.stl"].map(entry);
  addAsset(db, { id: "a", folder: "kit", files, fileHash: fingerprintLocalBuffer("old") });
  db.exec("UPDATE model_files SET localName = 'kit/' || localName");
  for (const { name } of files) putFile(downloaded(`kit/${name}`), "old");
  /** Nothing that comes after the given moment happens any more. */
  const endAfter = (name: string, moment: (hidden: ReturnType<typeof hiddenPaths>, path: string) => void) => {
    const path = downloaded(`kit/${name}`);
    const operationId = `operation-${name}`;
    openNotedWriter({ db, DIRS }, { assetId: "a", operationId }).writer.stageFile(path);
    moment(hiddenPaths(path, operationId), path);
  };
  endAfter("note.txt", ({ temporaryPath, backupPath }, path) => {
    linkSync(path, backupPath);
    putFile(temporaryPath, "edited");
    renameSync(temporaryPath, path);
  });
  endAfter("vase.stl", ({ backupPath }, path) => renameSync(path, backupPath)); // there are no second names
  endAfter("new.stl", (_hidden, path) => putFile(path));
  noteFile(DIRS, putFile(downloaded("kit/deleted.stl")));
  noteFile(DIRS, putFile(downloaded("kit/parts/wing.stl")));
  addAsset(db, { id: "from Windows", files: [entry("kit\\parts\\wing.stl")] });
  const fromMac = "parts/Tür.stl".normalize("NFD");
  noteFile(DIRS, putFile(downloaded(`kit/${fromMac}`)));
  addAsset(db, { id: "from a Mac", files: [entry(`kit/${fromMac.normalize("NFC")}`)] });
  noteFile(DIRS, downloaded("kit/vase.stl"));

  expect(startAgain()).toMatchObject({ downloads: [".unfinished", "kit"], notes: [] });
  expect(readdirSync(downloaded("kit"), { recursive: true }).sort()).toEqual([
    "note.txt",
    "parts",
    fromMac,
    "parts/wing.stl",
    "vase.stl",
  ]);
  expect(readFileSync(downloaded("kit/vase.stl"), "utf8")).toBe("old");
  expect(getModelById("a")).toMatchObject({
    fileHash: fingerprintLocalBuffer("edited"),
    files: [{ name: "note.txt", size: 6 }, files[1]],
    totalSizeBytes: 9,
  });
  expect(db.prepare("SELECT size FROM model_files WHERE modelId = 'a' ORDER BY name").pluck().all()).toEqual([6, 3]);
});

test("of assets that are stored together one can fail alone, and on a full disk none leaves anything", async () => {
  const { db, DIRS, downloaded, cover, list } = openLibraryFolder();
  const { insertAsset } = createAssetServices({ db, DIRS });
  const stage = async (id: string): Promise<StagedAsset> => {
    const { writer, close } = openNotedWriter({ db, DIRS }, { assetId: id, operationId: id });
    putFile(join(writer.stageDirectory(downloaded(id)), "a.stl"));
    writeFileSync(writer.stageFile(cover(`${id}.png`)), "picture");
    await writer.settle();
    const asset = { id, code: id, name: id, source: "local", folder: id, cover: `${id}.png` };
    return { writer, close, addRows: () => insertAsset(asset) };
  };
  const [first, again, last] = [await stage("first"), await stage("again"), await stage("last")] as const;
  again.addRows = first.addRows;
  const failures = storeStagedAssets(db, [first, again, last]);
  expect([...failures.keys()]).toEqual([again]);
  const stored = { downloads: [".unfinished", "first", "last"], notes: [], covers: ["first.png", "last.png"] };
  expect(list()).toEqual(stored);

  const late = [await stage("one"), await stage("two"), await stage("three")] as const;
  late[1].addRows = () => {
    db.exec("ROLLBACK"); // as the database itself may do it then
    throw new Error("database or disk is full");
  };
  const reasons = [...storeStagedAssets(db, late).values()].map(({ message }) => message);
  expect(reasons).toEqual(Array(3).fill("database or disk is full"));
  expect(list()).toEqual(stored);
  expect(db.prepare("SELECT id FROM models ORDER BY id").pluck().all()).toEqual(["first", "last"]);
});

test("work that fails or never commits leaves nothing", async () => {
  const { db, DIRS, downloaded, cover, list } = openLibraryFolder();
  const stage = (writer: AtomicImportWriter) => {
    writer.stageDirectory(downloaded("Dragon"));
    writeFileSync(writer.stageFile(cover("dragon.png")), "picture");
  };
  await storeNewAsset({ db, DIRS }, randomUUID(), stage);
  expect(list()).toEqual(NOTHING_LEFT);
  const failure = storeNewAsset({ db, DIRS }, randomUUID(), (writer) => {
    stage(writer);
    throw new Error("cancelled");
  });
  await expect(failure).rejects.toThrow("cancelled");
  expect(list()).toEqual(NOTHING_LEFT);
});

test("nothing is written in the place of a storage folder whose disk has gone", async () => {
  const { db, DIRS, downloaded } = openLibraryFolder();
  renameSync(DIRS.downloads, `${DIRS.downloads}-gone`);
  const work = async (writer: AtomicImportWriter) => writer.stageDirectory(downloaded("site_1_Dragon"));
  await expect(storeNewAsset({ db, DIRS }, "a", work)).rejects.toMatchObject({ code: "STORAGE_DISK_GONE" });
  expect(existsSync(DIRS.downloads)).toBe(false);
});
