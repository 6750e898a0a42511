import { randomUUID } from "node:crypto";
import files, {
  mkdirSync,
  type NoParamCallback,
  type PathLike,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import promises from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import type { ExportReceipt } from "../../common/desktop-records.ts";
import { takeWatchInventory } from "../../server/imports/watch/watch-inventory.ts";
import { openTestDesktop } from "../../testing/desktop.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { replaceCalls } from "../../testing/system-calls.ts";
import { setupExportIPC } from "./export-channels.ts";
import { EXPORT_JOBS } from "./export-sources.ts";
import { settleOnDisk } from "./settled-export.ts";
import { type UnfinishedExport, undoUnfinishedExports } from "./unfinished-exports.ts";

const PROGRESS = "export-to-computer-progress";

/** The desktop with an empty folder that its user chooses for every export. */
async function openExporter(settle = settleOnDisk) {
  const desk = await openTestDesktop();
  setupExportIPC(desk.context, settle);
  const { answers, call, folders, page } = desk;
  const chosen = createTestFolder();
  answers.open = () => [chosen];
  return { ...desk, chosen, asset, choose, start, exportAssets, whenBegun, listChosen };

  /** An asset with files in the library. */
  function asset(name: string, files: Record<string, string>, others: object = {}) {
    for (const [localName, content] of Object.entries(files))
      putFile(join(folders.downloads, name, localName), content);
    const entries = Object.keys(files).map((localName) => ({ name: localName, localName, downloaded: true }));
    return { id: name, name, folder: name, files: entries, ...others };
  }

  async function choose(): Promise<string> {
    return ((await call("choose-export-directory")) as { capabilityId: string }).capabilityId;
  }

  function start(capabilityId: string, request: object, runId: string = randomUUID()) {
    return call("start-export-to-computer", { runId, capabilityId, request }) as Promise<ExportReceipt>;
  }

  async function exportAssets(assets: object[], options: object = {}) {
    return start(await choose(), { scope: "selection", scopeLabel: "Prints", assets, ...options });
  }

  /** Does something once an export copies files. */
  function whenBegun(act: (runId: string) => unknown): void {
    const { send } = page;
    page.send = (channel, data) => {
      page.send = send;
      act((data as ExportReceipt).runId);
      send(channel, data);
    };
  }

  /** All that is in the chosen folder, hidden or not. */
  function listChosen(): string[] {
    return readdirSync(chosen, { recursive: true, encoding: "utf8" }).sort();
  }
}

test("files leave with names that every volume takes, and a manifest tells whose they are", async () => {
  const { asset, exportAssets, chosen, folders, record } = await openExporter();
  const metadata = { tags: ["red", ""], notes: "a\u0000b\n", rating: 7 };
  const cubes = [
    asset("Cube", { "a.stl": "1", "A.stl": "2", "sub/b?.stl": "3" }, { metadata }),
    asset("cube", { "plivora-export.json": "{}" }),
    { id: "far", name: "Far", files: [{ name: "far.stl", url: "https://example.com" }] },
  ];
  const receipt = await exportAssets(cubes);
  const destination = join(chosen, "Prints");
  expect(receipt).toMatchObject({ status: "completed", exportedFiles: 4, skippedAssets: 1, destination });
  expect(readFileSync(join(destination, "Cube/A (2).stl"), "utf8")).toBe("2");
  const manifest = JSON.parse(readFileSync(join(destination, "plivora-export.json"), "utf8"));
  expect(manifest.assets).toEqual([
    {
      id: "Cube",
      name: "Cube",
      metadata: { tags: ["red"], notes: "ab\n", rating: 5, assetType: "", addedAt: "" },
      files: [
        { name: "a.stl", path: "Cube/a.stl" },
        { name: "A.stl", path: "Cube/A (2).stl" },
        { name: "sub/b?.stl", path: "Cube/sub/b_.stl" },
      ],
    },
    expect.objectContaining({ files: [{ name: "plivora-export.json", path: "cube (2)/plivora-export.json" }] }),
    expect.objectContaining({ id: "far", files: [] }),
  ]);
  expect(record.sent.at(-1)).toEqual({ channel: PROGRESS, data: receipt });

  const again = await exportAssets(cubes.slice(1, 2));
  expect(again).toMatchObject({ outputName: "Prints (2)", items: [{ outputRelativePath: "plivora-export (2).json" }] });
  expect(readdirSync(join(folders.data, "unfinished-exports"))).toEqual([]);
});

test("a library is exported whose folder has another real path, as a network drive has on Windows", async () => {
  const { folders, asset, exportAssets } = await openExporter();
  const lamp = asset("Lamp", { "lamp.stl": "lamp" });
  const drive = join(createTestFolder(), "drive");
  symlinkSync(folders.downloads, drive);
  folders.downloads = drive;
  expect(await exportAssets([lamp])).toMatchObject({ status: "completed", exportedFiles: 1 });
});

test("whoever watches the chosen folder finds nothing to import there before the export is whole", async () => {
  const found: string[] = [];
  const { chosen, asset, exportAssets } = await openExporter(async (staging) => {
    expect(readdirSync(staging)).toContain("lamp.stl"); // a slow drive takes minutes from here on
    found.push(...(await takeWatchInventory(chosen, { maximumFiles: 10, libraryFolders: [] })).keys());
  });
  expect(await exportAssets([asset("Lamp", { "lamp.stl": "lamp" })])).toMatchObject({ status: "completed" });
  expect(found).toEqual([]);
});

test("a file that changes or goes while others are copied fails alone", async () => {
  const { asset, exportAssets, whenBegun, folders, listChosen } = await openExporter();
  const cube = asset("Cube", { "a.stl": "a", "b.stl": "b", "c.stl": "c" });
  const unchanged = join(folders.downloads, "Cube/a.stl");
  utimesSync(unchanged, 0, 0);
  whenBegun(() => {
    // Some disks number a file anew: exFAT does so once the system has forgotten it.
    utimesSync(putFile(`${unchanged}.new`, "a"), 0, 0);
    renameSync(`${unchanged}.new`, unchanged);
    writeFileSync(join(folders.downloads, "Cube/b.stl"), "bb");
    rmSync(join(folders.downloads, "Cube/c.stl"));
  });
  expect(await exportAssets([cube], { includeMetadataManifest: false })).toMatchObject({
    status: "partial",
    exportedFiles: 1,
    items: [{ status: "exported" }, { errorCode: "source_changed" }, { errorCode: "source_missing" }],
  });
  expect(listChosen()).toEqual(["Prints", "Prints/a.stl"]);
});

test("a cancelled export leaves nothing, and its receipt says so", async () => {
  const { asset, exportAssets, whenBegun, call, listChosen } = await openExporter();
  whenBegun((runId) => call("cancel-export-to-computer", runId));
  expect(await exportAssets([asset("Cube", { "a.stl": "a" })])).toMatchObject({
    status: "cancelled",
    exportedFiles: 0,
    destination: null,
    items: [],
  });
  expect(listChosen()).toEqual([]);
});

const latecomers = [
  { conflictPolicy: "rename", outcome: { status: "completed", outputName: "Prints (2)" }, left: 4 },
  { conflictPolicy: "skip", outcome: { status: "skipped", exportedFiles: 0, destination: null }, left: 2 },
  { conflictPolicy: "overwrite", outcome: { status: "completed", outputName: "Prints (2)" }, left: 4 },
];
for (const { conflictPolicy, outcome, left } of latecomers) {
  test(`what takes the name of an export meanwhile stays as it is: ${conflictPolicy}`, async () => {
    const { asset, exportAssets, whenBegun, chosen, listChosen } = await openExporter();
    whenBegun(() => putFile(join(chosen, "Prints/mine.txt"), "mine"));
    const options = { conflictPolicy, includeMetadataManifest: false };
    expect(await exportAssets([asset("Cube", { "a.stl": "a" })], options)).toMatchObject(outcome);
    expect(readFileSync(join(chosen, "Prints/mine.txt"), "utf8")).toBe("mine");
    expect(listChosen()).toHaveLength(left);
  });
}

test("an older export is replaced by a whole one, after the user has heard what goes with it", async () => {
  const { asset, exportAssets, choose, call, whenBegun, folders, chosen, listChosen } = await openExporter();
  const assets = [asset("Cube", { "a.stl": "a", "b.stl": "b" })];
  await exportAssets(assets);
  putFile(join(chosen, "Prints/notes.txt"));
  writeFileSync(join(chosen, "Prints/b.stl"), "another"); // moved there from elsewhere, with its old time
  utimesSync(join(chosen, "Prints/b.stl"), 0, 0);

  const replace = { scopeLabel: "Prints", conflictPolicy: "overwrite" };
  const payload = { capabilityId: await choose(), request: { ...replace, assets } };
  expect(await call("preflight-export-to-computer", payload)).toMatchObject({
    overwriteNeedsConfirmation: true,
    outputName: "Prints",
    replaced: { count: 2, names: expect.arrayContaining(["b.stl", "notes.txt"]) },
  });
  expect(await exportAssets(assets, replace)).toMatchObject({ errorCode: "overwrite_confirmation_required" });

  const confirmed = { ...replace, overwriteConfirmed: true };
  whenBegun(() => putFile(join(chosen, "Prints/late.txt")));
  expect(await exportAssets(assets, confirmed)).toMatchObject({ outputName: "Prints (2)" });
  whenBegun(() => writeFileSync(join(folders.downloads, "Cube/b.stl"), "changed"));
  expect(await exportAssets(assets, confirmed)).toMatchObject({ status: "partial", outputName: "Prints (3)" });
  expect(await exportAssets(assets, confirmed)).toMatchObject({ status: "completed", outputName: "Prints" });
  expect(readdirSync(join(chosen, "Prints")).sort()).toEqual(["a.stl", "b.stl", "plivora-export.json"]);
  expect(listChosen().filter((name) => name.startsWith("."))).toEqual([]);
});

test("what was worked on since an export is told, whatever the clock said then", async () => {
  const { asset, exportAssets, folders, chosen } = await openExporter();
  await exportAssets([asset("Cube", { "a.stl": "a", "b.stl": "b" })]);
  writeFileSync(join(folders.downloads, "Cube/a.stl"), "newer");
  const exported = ["a.stl", "b.stl"].map((name) => [name, join(folders.downloads, "Cube", name)] as const);
  const listReplaced = () => EXPORT_JOBS.listReplacedFiles(join(chosen, "Prints"), exported);
  expect(await listReplaced()).toEqual([]);
  writeFileSync(join(chosen, "Prints/b.stl"), "worked on");
  const now = Date.now() / 1000;
  for (const savedAt of [now - 3600, now + 3600]) {
    utimesSync(join(chosen, "Prints/b.stl"), savedAt, savedAt);
    expect(await listReplaced()).toEqual(["b.stl"]);
  }
  // A copy of the folder, on a disk that tells times in long steps.
  for (const name of readdirSync(join(chosen, "Prints"))) utimesSync(join(chosen, "Prints", name), now + 60, now + 60);
  expect((await listReplaced())?.sort()).toEqual(["a.stl", "b.stl"]);
});

test("an export by an earlier release, which left its files the times at which they were copied, tells the same", async () => {
  const { asset, folders } = await openExporter();
  asset("Cube", { "a.stl": "newer", "b.stl": "newer" });
  const folder = createTestFolder();
  const exported = ["a.stl", "b.stl"].map((name) => [name, join(folders.downloads, "Cube", name)] as const);
  for (const [name] of exported) putFile(join(folder, name), "exported");
  const generatedAt = new Date(Date.now() + 1000);
  const manifest = JSON.stringify({ schema: "com.plivora.export-manifest", generatedAt });
  utimesSync(putFile(join(folder, "plivora-export.json"), manifest), generatedAt, generatedAt);
  expect(await EXPORT_JOBS.listReplacedFiles(folder, exported)).toEqual([]);
  const later = new Date(Date.now() + 60_000);
  utimesSync(join(folder, "b.stl"), later, later);
  expect(await EXPORT_JOBS.listReplacedFiles(folder, exported)).toEqual(["b.stl"]);
});

test("the whole export is on the disk before it takes the place of an older one, unless it is cancelled", async () => {
  const settle = vi.fn(settleOnDisk);
  const { asset, exportAssets, whenBegun, call, chosen, listChosen } = await openExporter(settle);
  await exportAssets([asset("Cube", { "a.stl": "old" })]);
  const assets = [asset("Cube", { "a.stl": "new" })];
  const replace = { conflictPolicy: "overwrite", overwriteConfirmed: true };
  let runId = "";
  whenBegun((id) => {
    runId = id;
  });
  settle.mockImplementationOnce(async (staging, signal) => {
    expect(readdirSync(staging).sort()).toEqual(["a.stl", "plivora-export.json"]);
    await call("cancel-export-to-computer", runId);
    signal.throwIfAborted();
  });
  expect(await exportAssets(assets, replace)).toMatchObject({ status: "cancelled" });
  expect(readFileSync(join(chosen, "Prints/a.stl"), "utf8")).toBe("old");
  expect(listChosen()).toHaveLength(3);
  expect(await exportAssets(assets, replace)).toMatchObject({ status: "completed" });
  expect(readFileSync(join(chosen, "Prints/a.stl"), "utf8")).toBe("new");
});

test("the folders of an export are waited for, too", async () => {
  const staging = createTestFolder();
  putFile(join(staging, "Cube/sub/a.stl"));
  const waitedFor: string[] = [];
  const fsync = (file: number, done: NoParamCallback) => {
    waitedFor.push(readlinkSync(`/proc/self/fd/${file}`));
    done(null);
  };
  replaceCalls(files, { fsync });
  await EXPORT_JOBS.syncExport(staging);
  const folders = [staging, join(staging, "Cube"), join(staging, "Cube/sub")];
  expect(waitedFor.toSorted()).toEqual([...folders, join(staging, "Cube/sub/a.stl")]);
});

test("the folder from which a project was imported is never replaced by its export", async () => {
  const { asset, exportAssets, chosen } = await openExporter();
  const assets = [asset("Cube", { "a.stl": "a", "b.stl": "b" })];
  const replace = { conflictPolicy: "overwrite", overwriteConfirmed: true, includeMetadataManifest: false };
  const originals: Record<string, Record<string, string>> = {
    "with more in it": { "a.stl": "a", "b.stl": "b", "project.blend": "blend" },
    "with other content": { "a.stl": "a", "b.stl": "B" },
    "with a file of that name": { "a.stl": "a", "plivora-export.json": "{}" },
  };
  for (const [scopeLabel, files] of Object.entries(originals)) {
    for (const [name, content] of Object.entries(files)) putFile(join(chosen, scopeLabel, name), content);
    const receipt = await exportAssets(assets, { ...replace, scopeLabel });
    expect(receipt).toMatchObject({ status: "completed", outputName: `${scopeLabel} (2)` });
    const left = readdirSync(join(chosen, scopeLabel)).map((name) => [
      name,
      readFileSync(join(chosen, scopeLabel, name), "utf8"),
    ]);
    expect(Object.fromEntries(left)).toEqual(files);
  }
  // What the new export holds to the last byte is lost by nobody.
  putFile(join(chosen, "Prints/a.stl"), "a");
  expect(await exportAssets(assets, replace)).toMatchObject({ outputName: "Prints" });
});

test("nothing of the library is ever replaced by an export", async () => {
  const { asset, exportAssets, folders, answers, chosen } = await openExporter();
  const assets = [asset("Cube", { "a.stl": "a" })];
  const replace = { conflictPolicy: "overwrite", overwriteConfirmed: true, includeMetadataManifest: false };
  const { data, downloads } = folders;
  symlinkSync(downloads, join(chosen, "Link"));
  const places = [
    { destination: data, scopeLabel: "downloads" },
    { destination: data, scopeLabel: "backups" },
    { destination: dirname(data), scopeLabel: basename(data) },
    { destination: chosen, scopeLabel: "Link" },
    { destination: join(downloads, "Cube"), scopeLabel: "New" },
  ];
  mkdirSync(join(data, "backups"));
  for (const { destination, scopeLabel } of places) {
    answers.open = () => [destination];
    const refused = { errorCode: "destination_inside_library" };
    expect(await exportAssets(assets, { ...replace, scopeLabel })).toMatchObject(refused);
  }
  answers.open = () => [data];
  expect(await exportAssets(assets, { ...replace, scopeLabel: "New" })).toMatchObject({ status: "completed" });
});

const [STAGING, BACKUP] = ["part", "backup"].map((ending) => `.plivora-export-${randomUUID()}.${ending}`) as [
  string,
  string,
];
const brokenOff = [
  { when: "while it copied", left: [STAGING], kept: [] },
  { when: "while it took the place of another", left: [STAGING, BACKUP], kept: [`Prints:${BACKUP}`] },
  { when: "when it had its place", left: ["Prints", BACKUP], kept: ["Prints:Prints"] },
  {
    when: "and something else has the place",
    left: ["Prints", STAGING, BACKUP],
    kept: ["Prints", STAGING, BACKUP].map((name) => `${name}:${name}`),
  },
];
for (const { when, left, kept } of brokenOff) {
  test(`the next start tidies up after an export that was killed ${when}`, () => {
    const [data, folder] = [createTestFolder(), createTestFolder()];
    const path = (name: string) => join(folder, name);
    const replaced = { path: path("Prints"), backup: path(BACKUP) };
    const unfinished: UnfinishedExport = { staging: path(STAGING), replaced };
    putFile(join(data, "unfinished-exports/1"), JSON.stringify(unfinished));
    putFile(join(data, "unfinished-exports/cut-off"), "{");
    for (const name of left) putFile(join(path(name), "name"), name);
    undoUnfinishedExports(data);
    const found = readdirSync(folder).map((name) => `${name}:${readFileSync(join(path(name), "name"))}`);
    expect(found.sort()).toEqual([...kept].sort());
  });
}

test("an older export that is half removed never comes back, even when the new one has been taken elsewhere", async () => {
  const { asset, exportAssets, chosen, folders, listChosen } = await openExporter();
  const assets = [asset("Cube", { "a.stl": "a", "b.stl": "b" })];
  await exportAssets(assets);
  const remove = vi.fn(async (folder: PathLike) => {
    rmSync(join(String(folder), "a.stl"));
    throw new Error("broken off");
  });
  replaceCalls(promises, { rm: remove });
  await exportAssets(assets, { conflictPolicy: "overwrite", overwriteConfirmed: true });
  expect(remove).toHaveBeenCalledOnce();
  renameSync(join(chosen, "Prints"), join(createTestFolder(), "Prints"));
  undoUnfinishedExports(folders.data);
  expect(listChosen()).toEqual([]);
});

test("a library that a stranger has sent can't name files of the user's as what an export has left", () => {
  const [data, folder] = [createTestFolder(), createTestFolder()];
  const [photos, letters] = ["photos", "letters.backup"].map((name) => dirname(putFile(join(folder, name, "1"))));
  const notes = [
    { staging: photos },
    { staging: join(folder, STAGING), replaced: { path: photos, backup: letters } },
    { staging: join(folder, STAGING), replaced: { path: join(data, "Prints"), backup: join(folder, BACKUP) } },
    { staging: 5 },
  ];
  for (const [index, note] of notes.entries()) {
    putFile(join(data, `unfinished-exports/${index}`), JSON.stringify(note));
  }
  mkdirSync(join(folder, BACKUP));
  undoUnfinishedExports(data);
  expect(readdirSync(folder).sort()).toEqual([BACKUP, "letters.backup", "photos"]);
  expect(readdirSync(join(data, "unfinished-exports"))).toEqual([]);
});

test("a permission is good for one export by the page that has it, within five minutes", async () => {
  const { asset, choose, start, whenBegun, call, record } = await openExporter();
  const request = { assets: [asset("Cube", { "a.stl": "a" })] };
  const expired = { status: "failed", errorCode: "destination_expired" };
  const [capabilityId, second, third] = [await choose(), await choose(), await choose()];
  expect(await start(capabilityId, request, "not-a-uuid")).toMatchObject({ runId: null, errorCode: "invalid_run_id" });
  expect(record.sent).toEqual([]);

  let other: unknown;
  whenBegun(() => {
    other = start(second, request);
  });
  const { runId } = await start(capabilityId, request);
  expect(await other).toMatchObject({ errorCode: "export_in_progress" });
  for (const used of [capabilityId, second]) expect(await start(used, request)).toMatchObject(expired);

  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 5 * 60_000 + 1000 });
  try {
    expect(await call("preflight-export-to-computer", { capabilityId: third, request })).toMatchObject({
      ready: false,
    });
    expect(await start(third, request)).toMatchObject(expired);
    expect(await call("show-export-in-folder", runId)).toEqual({ ok: true });
    vi.setSystemTime(Date.now() + 60 * 60_000);
    expect(await call("show-export-in-folder", runId)).toMatchObject({ ok: false, code: "receipt_expired" });
  } finally {
    vi.useRealTimers();
  }
});

test("an export that can't succeed is refused before anything is written", async () => {
  const { asset, choose, call, exportAssets, folders, listChosen } = await openExporter();
  const cube = asset("Cube", { "a.stl": "a", "b.stl": "b" });
  rmSync(join(folders.downloads, "Cube/a.stl"));
  rmSync(join(folders.downloads, "Cube/b.stl"));
  symlinkSync("/etc/passwd", join(folders.downloads, "Cube/b.stl"));
  const payload = { capabilityId: await choose(), request: { assets: [cube] } };
  expect(await call("preflight-export-to-computer", payload)).toMatchObject({
    ready: false,
    totalFiles: 2,
    missing: [{ errorCode: "source_missing" }, { errorCode: "unsafe_source" }],
  });
  expect(await exportAssets([cube])).toMatchObject({ errorCode: "source_missing" });
  const many = Array.from({ length: 50_001 }, () => ({}));
  expect(await exportAssets(many)).toMatchObject({
    errorCode: "limit_exceeded",
    error: "Export asset count 50001 exceeds the supported limit 50000",
  });
  expect(listChosen()).toEqual([]);
});
