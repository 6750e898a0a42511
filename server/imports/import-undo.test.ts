import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openAssetLibrary } from "../../testing/asset-library.ts";
import { addAsset } from "../../testing/assets.ts";
import { createTestFolder, putFile, putOldFile } from "../../testing/folders.ts";
import { editAsset } from "../assets/asset-edit.ts";
import { addRelation, storeRelation } from "../assets/asset-relations.ts";
import { replaceCover } from "../assets/covers/cover-writer.ts";
import { attachFile } from "../assets/files/file-attachment.ts";
import { findFileRow } from "../assets/files/file-rows.ts";
import { uploadIntoAsset } from "../assets/files/file-upload.ts";
import { logPrint } from "../assets/print-log.ts";
import { groupIntoKit } from "../assets/selections/asset-kits.ts";
import { changeBatch } from "../assets/selections/batch-changes.ts";
import { removeUnfinishedAssets } from "../assets/unfinished-assets.ts";
import { openNotedWriter } from "../assets/unfinished-notes.ts";
import { saveSnapshot } from "../assets/versions/file-list-snapshots.ts";
import { addFileVersion } from "../assets/versions/file-versions.ts";
import { rebuildFromSidecars } from "../db/rebuild-index.ts";
import { fingerprintLocalBuffer } from "../files/local-file-identity.ts";
import type { PluginDirectory } from "../plugins/plugin-directory.ts";
import { createImportRunStore } from "./import-run-store.ts";
import { undoImport } from "./import-undo.ts";
import { beginUpload, runUpload } from "./upload/upload-import.ts";

const USER = { type: "user", id: "local" };

function importAsset() {
  const library = openAssetLibrary();
  const { db, DIRS } = library;
  const runs = createImportRunStore(db);
  putFile(join(DIRS.downloads, "a.stl"), "solid");
  const importInto = (runId: string, item: object, plan: object = {}) => {
    runs.create({ entrypoint: "folder-scan", planId: runId, items: [{ key: "unit" }], ...plan });
    runs.start(runId);
    runs.recordItems(runId, [{ itemId: "unit", status: "imported", ...item }]);
    runs.fail(runId, "ended");
  };
  importInto("run", { assetId: "a" });
  addAsset(db, { id: "a", files: [{ name: "a.stl", localName: "a.stl", downloaded: true }] });
  addAsset(db, { id: "other" });
  library.auditLog(USER, "CREATE", "models", "a");
  const undo = (runId = "run") => undoImport(library, runs.get(runId)!, USER);
  return { ...library, importInto, undo };
}

type Library = ReturnType<typeof importAsset>;

const change = { addTags: ["Dragon"], removeTags: [], tags: [] };
const edge = { source: "a", target: "other", confidence: 1 };

const WORK: Record<string, (library: Library) => unknown> = {
  "a tag given to a selection": (library) => changeBatch(library, { ...change, action: "tag", ids: ["a"] }, USER),
  "a move to a project": (library) => changeBatch(library, { ...change, action: "move", ids: ["a"] }, USER),
  "an attached file": (library) => attachFile(library, "a", { filename: "b.txt", content: Buffer.from("b") }, USER),
  "a new version": (library) => {
    const id = library.db.prepare<[], string>("SELECT id FROM model_files").pluck().get()!;
    return addFileVersion(library, findFileRow(library.db, "a", id)!, { content: Buffer.from("new") }, USER);
  },
  "a saved file list": (library) => saveSnapshot(library, "a", { name: "before" }, USER),
  "a kit that it is part of": (library) => groupIntoKit(library, ["a", "other"], "Castle", USER),
  "another cover in place of the first": async (library) => {
    await replaceCover(library, library.getModelById("a")!, Buffer.from("first"), USER);
    await replaceCover(library, library.getModelById("a")!, Buffer.from("chosen"), USER);
  },
  "a logged print": (library) => logPrint(library, "a", { material: "", grams: null, note: "", file: "" }, USER),
  "a project that a slicer has saved over its file": (library) => saveLater(library, "a.stl", "sliced"),
  "such a project, when a crash has cut off another change of the file": (library) => {
    noteFingerprint(library);
    saveLater(library, "a.stl", "sliced");
    const { writer } = openNotedWriter(library, { assetId: "a", operationId: "change" });
    writer.stageFile(join(library.DIRS.downloads, "a.stl"));
    removeUnfinishedAssets(library);
  },
  "a project that a slicer has saved beside its file": (library) => {
    const { db, DIRS } = library;
    mkdirSync(join(DIRS.downloads, "kit"));
    renameSync(join(DIRS.downloads, "a.stl"), join(DIRS.downloads, "kit", "a.stl"));
    db.exec("UPDATE models SET folder = 'kit' WHERE id = 'a'");
    saveLater(library, "kit/tower.3mf", "tower");
  },
  "a save over its file, by the clock of a disk that is behind": (library) => {
    listFiles(library, ["a.stl"]);
    putOldFile(join(library.DIRS.downloads, "a.stl"), "sliced");
  },
  "a save by such a clock that leaves its file as long as it was": (library) => {
    listFiles(library, ["a.stl"]);
    putFile(join(library.DIRS.downloads, "a.stl"), "SOLID");
    const importedAt = Date.now() + 3_600_000;
    library.db.prepare("UPDATE audit_log SET ts = ?").run(new Date(importedAt).toISOString());
    vi.useFakeTimers({ toFake: ["Date"], now: importedAt + 10_000 });
    onTestFinished(() => void vi.useRealTimers());
  },
  "a save over one of its files that leaves it as long as it was": (library) => {
    listFiles(library, ["a.stl", "b.stl"]);
    putFile(join(library.DIRS.downloads, "a.stl"), "solid");
    saveLater(library, "b.stl", "SOLID");
  },
  "a save over one of its files after the library was copied": (library) => {
    listFiles(library, ["a.stl", "b.stl"]);
    saveLater(library, "a.stl", "solid");
    saveLater(library, "b.stl", "sliced");
  },
  "a save of the same size over one of its files, an hour after the library was copied": (library) => {
    listFiles(library, ["a.stl", "b.stl"]);
    saveLater(library, "a.stl", "solid");
    saveLater(library, "b.stl", "SOLID", 3660);
  },
  "a tag, when the clock was ahead during the import and has been set right": (library) => {
    const ahead = new Date(Date.now() + 3_600_000).toISOString();
    library.db.exec(`UPDATE import_runs SET created_at = unixepoch('${ahead}'); UPDATE audit_log SET ts = '${ahead}'`);
    return changeBatch(library, { ...change, action: "tag", ids: ["a"] }, USER);
  },
  "a save over its file that seems older than the import after such a correction": (library) => {
    listFiles(library, ["a.stl"]);
    putOldFile(join(library.DIRS.downloads, "a.stl"), "SOLID");
  },
  "a new name that came back from the sidecar after a return to an older backup": async (library) => {
    const { db, DIRS } = library;
    const backup = db.prepare("SELECT version, name FROM models WHERE id = 'a'").get() as object;
    editAsset(library, library.getModelById("a")!, { name: "Dragon" }, USER);
    db.prepare("UPDATE models SET version = @version, name = @name WHERE id = 'a'").run(backup);
    db.exec("DELETE FROM audit_log WHERE action <> 'CREATE'");
    expect(await rebuildFromSidecars(db, DIRS.metadata)).toMatchObject({ rebuilt: 1 });
  },
  "a use by another asset": (library) => addRelation(library, { ...edge, relation: "uses" }, USER),
  "a later import that counts on it": ({ importInto }) =>
    importInto("later", { status: "reused", existingAssetId: "a" }),
  "an upload for another asset that was told it is there": async (library) => {
    noteFingerprint(library);
    const file = { filename: "again.stl", content: Buffer.from("solid") };
    expect(await uploadIntoAsset(library, "other", file, USER)).toMatchObject({ dupeOfId: "a" });
  },
  "an upload of a project that came in without the file that is there": async (library) => {
    noteFingerprint(library);
    const files = ["solid", "new"].map((text, index) => ({ filename: `${index}.stl`, data: btoa(text) }));
    const uploads = { ...library, importRunStore: createImportRunStore(library.db), plugins: {} as PluginDirectory };
    const { body } = await runUpload(uploads, beginUpload(uploads, { body: { mode: "attach", files } }, USER));
    expect(body).toMatchObject({ imported: 1, duplicate: 1 });
  },
  "a later import that passes over its project": ({ importInto }) =>
    importInto("later", { status: "ignored", existingAssetId: "a" }),
};
for (const [what, work] of Object.entries(WORK)) {
  test(`an import isn't undone after ${what}`, async () => {
    const library = importAsset();
    const { db, undo } = library;
    await work(library);
    expect(await undo()).toMatchObject({ undone: [], conflicts: [{ id: "a" }] });
    // Rows without an undo of their own are kept for ever, so they are short.
    const states = db.prepare("SELECT before, after FROM audit_log WHERE action = 'WORKED_ON'").all();
    expect(states).toEqual(states.map(() => ({ before: null, after: null })));
  });
}

function noteFingerprint({ db }: Library): void {
  db.prepare("UPDATE models SET fileHash = ? WHERE id = 'a'").run(fingerprintLocalBuffer("solid"));
}

function listFiles({ db }: Library, names: readonly string[]): void {
  const files = names.map((name) => ({ name, localName: name, downloaded: true, size: 5 }));
  db.prepare("UPDATE models SET files = ? WHERE id = 'a'").run(JSON.stringify(files));
}

function saveLater({ DIRS }: Library, name: string, content: string, seconds = 60): void {
  const path = putFile(join(DIRS.downloads, name), content);
  const later = Date.now() / 1000 + seconds;
  utimesSync(path, later, later);
}

const NO_WORK: Record<string, (library: Library) => unknown> = {
  "the name that the import dialog gives": (library) =>
    editAsset(library, library.getModelById("a")!, { name: "Dragon" }, { type: "user", id: "import-dialog" }),
  "the tags that a plug-in gives": (library) =>
    changeBatch(library, { ...change, action: "edit", ids: ["a"] }, { type: "plugin", id: "auto-tagger" }),
  "a copy of the library, all files of which have new times": (library) => {
    noteFingerprint(library);
    saveLater(library, "a.stl", "solid");
  },
  "such a copy of a project with several files": (library) => {
    listFiles(library, ["a.stl", "b.stl"]);
    for (const name of ["a.stl", "b.stl"]) saveLater(library, name, "solid");
  },
  "a winter in which a disk that keeps local time tells summer's times an hour off": (library) => {
    noteFingerprint(library);
    listFiles(library, ["a.stl", "b.stl"]);
    for (const name of ["a.stl", "b.stl"]) putOldFile(join(library.DIRS.downloads, name), "solid");
  },
  "such a copy of a picture from Eagle": (library) => {
    const hash = createHash("sha256").update("solid").digest("hex");
    library.db.prepare("UPDATE models SET fileHash = ?, source = 'eagle' WHERE id = 'a'").run(hash);
    saveLater(library, "a.stl", "solid");
  },
  "files that took long to come in": ({ db }) => db.exec("UPDATE models SET addedAt = '2020-01-01T00:00:00.000Z'"),
  "a first cover, which the page makes": (library) =>
    replaceCover(library, library.getModelById("a")!, Buffer.from("cover"), USER),
  "the discovery that it is there twice": ({ db }) => {
    for (const relation of ["duplicate_of", "similar_to"]) storeRelation(db, { ...edge, relation });
  },
};
for (const [what, happen] of Object.entries(NO_WORK)) {
  test(`an import can still be undone after ${what}`, async () => {
    const library = importAsset();
    await happen(library);
    expect(await library.undo()).toMatchObject({ undone: ["a"], conflicts: [] });
    expect(readFileSync(join(library.DIRS.downloads, "a.stl"), "utf8")).toBe("solid");
  });
}

test("an asset that was there before isn't trashed with the files that an import has added to it", async () => {
  const { importInto, undo } = importAsset();
  importInto("attached", { assetId: "other" }, { operation: "attach", targetAssetId: "other" });
  expect(await undo("attached")).toMatchObject({ undone: [], conflicts: [{ id: "other" }] });
});

test("an asset whose folder can't be looked into keeps no other from being undone", async () => {
  const { db, DIRS, undo } = importAsset();
  symlinkSync(createTestFolder(), join(DIRS.downloads, "elsewhere"));
  addAsset(db, { id: "linked", folder: "elsewhere" });
  const runs = createImportRunStore(db);
  runs.create({ entrypoint: "folder-scan", planId: "both", items: [{ key: "1" }, { key: "2" }] });
  runs.start("both");
  const items = ["linked", "a"].map((assetId, index) => ({ itemId: `${index + 1}`, status: "imported", assetId }));
  runs.recordItems("both", items);
  runs.fail("both", "ended");
  expect(await undo("both")).toMatchObject({ undone: ["a"], conflicts: [{ id: "linked" }] });
});

test("nothing is undone when the storage folder's disk goes while its files are looked at", async () => {
  const { DIRS, getModelById, undo } = importAsset();
  const undoing = undo();
  renameSync(DIRS.downloads, `${DIRS.downloads}-gone`);
  await expect(undoing).rejects.toMatchObject({ code: "STORAGE_DISK_GONE" });
  expect(getModelById("a")?.deleted).toBeFalsy();
});
