import { renameSync, symlinkSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, createTestFolder, putFile } from "../../../testing/folders.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { type FolderScanOptions, type GroupingStrategy, scanFolderInventory } from "./folder-inventory.ts";
import { scanImportFolder } from "./folder-survey.ts";
import { countImportUnits, describeImportUnits, isRecognizedExt, iterateImportUnits } from "./folder-units.ts";

const RULES = { isRecognized: isRecognizedExt, isIgnored: isIgnorableImportPath };

function createFolder(...files: string[]): string {
  const folder = createTestFolder();
  for (const file of files) putFile(join(folder, file));
  return folder;
}

/** A folder that only exists for the walk: names ending in a slash are folders, with the same content again. */
function pretend(names: readonly string[], options: Partial<FolderScanOptions> = {}) {
  const entries = names.map((name) => ({
    name: name.replace("/", ""),
    isSymbolicLink: () => false,
    isDirectory: () => name.endsWith("/"),
    isFile: () => !name.endsWith("/"),
  }));
  return scanFolderInventory("/pretended", { ...RULES, readDirectory: async () => entries, ...options });
}

const FILES = ["z.stl", "a.stl", "A/part.obj", "B/1/2/3/deep.stl", "B/b.zip", "notes/read.unknown", "__MACOSX/x.stl"];
const groupings: [GroupingStrategy, (folder: string) => [string | null, string[]][]][] = [
  [
    "auto",
    () => [
      [null, ["a.stl"]],
      [null, ["z.stl"]],
      ["B", ["B/1/2/3/deep.stl", "B/b.zip"]],
      ["A", ["A/part.obj"]],
    ],
  ],
  ["single_project", (folder) => [[basename(folder), ["a.stl", "A/part.obj", "B/1/2/3/deep.stl", "B/b.zip", "z.stl"]]]],
  [
    "file_per_asset",
    () => ["a.stl", "A/part.obj", "B/1/2/3/deep.stl", "B/b.zip", "z.stl"].map((file) => [null, [file]]),
  ],
];
for (const [groupingStrategy, expected] of groupings) {
  test(`grouping "${groupingStrategy}" forms its units in a fixed order`, async () => {
    const folder = createFolder(...FILES);
    const { groups, zipFiles, unrecognizedFiles } = await scanFolderInventory(folder, { ...RULES, groupingStrategy });
    const units = [...iterateImportUnits(groups, folder)];
    const below = (path: string) => relative(folder, path);
    expect(units.map(({ projectName, filePaths }) => [projectName, filePaths.map(below)])).toEqual(expected(folder));
    expect(countImportUnits(groups)).toBe(units.length);
    expect(zipFiles.map(below)).toEqual(["B/b.zip"]);
    expect(unrecognizedFiles).toMatchObject([{ relativePath: "notes/read.unknown", ext: "unknown", size: 7 }]);
  });
}

test("what a glTF model keeps its meshes in comes along with its project, behind all other files", async () => {
  const folder = createFolder(
    "Box/0.bin",
    "Box/data/1.bin",
    "Box/box.GLTF",
    "Other/2.bin",
    "Other/a.stl",
    "3.bin",
    "b.gltf",
  );
  const scan = async (groupingStrategy: GroupingStrategy) => {
    const { groups, unrecognizedFiles } = await scanFolderInventory(folder, { ...RULES, groupingStrategy });
    const paths = [...groups.values()].map((group) => group.map((path) => relative(folder, path)));
    return [paths, unrecognizedFiles.map(({ relativePath }) => relativePath)];
  };
  expect(await scan("auto")).toEqual([
    [["b.gltf"], ["Other/a.stl"], ["Box/box.GLTF", "Box/0.bin", "Box/data/1.bin"]],
    ["3.bin", "Other/2.bin"],
  ]);
  const buffers = ["3.bin", "Box/0.bin", "Box/data/1.bin", "Other/2.bin"];
  expect(await scan("single_project")).toEqual([[["b.gltf", "Box/box.GLTF", "Other/a.stl", ...buffers]], []]);
  expect(await scan("file_per_asset")).toEqual([[["b.gltf", "Box/box.GLTF", "Other/a.stl"]], buffers]);
});

test("links in a circle aren't followed, and names may hold every kind of letter", async () => {
  const names = ["Größe.stl", "模型 🐉.stl", "تنين.stl", "e\u0301.stl", "\u00e9.stl", "a'b\"c.stl", " space .stl"];
  const folder = createFolder(...names.map((name) => `Ünï/${name}`));
  symlinkSync(folder, join(folder, "Ünï", "circle"));
  const { groups, warnings } = await scanFolderInventory(folder, RULES);
  expect(new Set(groups.get("Ünï")!.map((path) => basename(path)))).toEqual(new Set(names));
  expect(warnings).toEqual([{ relativePath: "Ünï/circle", reason: "symbolic_link_not_followed", code: null }]);
});

test("what can't be read is told, and the rest is found", async () => {
  const readable = createFolder("a.stl", "closed/b.stl", "c.unknown");
  const refuse = async () => Promise.reject(Object.assign(new Error("closed"), { code: "EACCES" }));
  const { groups, unrecognizedFiles, warnings } = await scanFolderInventory(readable, {
    ...RULES,
    statFile: refuse,
    readDirectory: async (path) => {
      const { readdir } = await import("node:fs/promises");
      return basename(path) === "closed" ? refuse() : readdir(path, { withFileTypes: true });
    },
  });
  expect([...groups.values()]).toEqual([[join(readable, "a.stl")]]);
  expect(unrecognizedFiles).toMatchObject([{ name: "c.unknown", size: 0 }]);
  expect(warnings).toEqual([
    { relativePath: "c.unknown", reason: "file_unreadable", code: "EACCES" },
    { relativePath: "closed", reason: "directory_unreadable", code: "EACCES" },
  ]);
  expect((await scanFolderInventory(join(readable, "a.stl"), RULES)).warnings).toMatchObject([
    { relativePath: ".", reason: "directory_unreadable" },
  ]);
});

test("the library's own copies are left out, those of others by name, unless somebody chooses them", async () => {
  const folder = createFolder("a.stl", "Kit/Library/copy.stl", "Kit/b.stl", "former/.unfinished/x", "former/c.stl");
  const { dirs } = createLibraryFolder();
  const downloads = join(folder, "Kit", "Library");
  const data = join(folder, "Plivora");
  renameSync(dirname(dirs.metadata), data);
  putFile(join(data, "config.json"));
  const own = { ...dirs, metadata: join(data, "metadata"), downloads };
  const list = async (folderPath: string) => {
    const { groups, warnings } = await scanImportFolder(own, { folderPath, groupingStrategy: "auto" });
    return [...[...groups.values()].flat(), ...warnings.map(({ relativePath }) => relativePath)];
  };
  expect(await list(folder)).toEqual([join(folder, "a.stl"), join(folder, "Kit", "b.stl"), "former"]);
  expect(await list(downloads)).toEqual([join(downloads, "copy.stl")]);
  expect(await list(join(folder, "former"))).toEqual([join(folder, "former", "c.stl")]);
});

test("a walk ends at its limits", async () => {
  const twoFiles = ["a.stl", "b.stl", "._b.stl"];
  await expect(pretend(twoFiles, { limits: { maxEntries: 2 } })).resolves.toMatchObject({ visitedEntries: 2 });
  await expect(pretend(twoFiles, { limits: { maxEntries: 1 } })).rejects.toMatchObject({
    code: "FOLDER_SCAN_ENTRY_LIMIT",
    statusCode: 422,
    detail: { entries: 2, maxEntries: 1 },
  });
  let time = 0;
  await expect(pretend(twoFiles, { now: () => (time += 60_001) })).rejects.toMatchObject({
    code: "FOLDER_SCAN_TIME_LIMIT",
    detail: { elapsedMs: 120_002, maxDurationMs: 120_000 },
  });
  const { groups, warnings } = await pretend(["a.stl", "inner/"], { limits: { maxDepth: 2 } });
  expect(groups.get("inner")).toHaveLength(2);
  expect(warnings).toMatchObject([{ relativePath: "inner/inner/inner", reason: "folder_depth_limit" }]);
});

test("others have their turn all the time while 20,000 entries are walked and sorted", async () => {
  const names = Array.from({ length: 20_000 }, (_, index) => `${(index * 7919) % 20_000}.stl`);
  let turns = 0;
  let isDone = false;
  const others = () => {
    turns += 1;
    if (!isDone) setImmediate(others);
  };
  setImmediate(others);
  const { groups } = await pretend(names).finally(() => {
    isDone = true;
  });
  expect(groups.get(null)).toHaveLength(20_000);
  expect(turns).toBeGreaterThan(200);
});

test("only a single ZIP counts as an archive", () => {
  const kindOf = (...filePaths: string[]) =>
    describeImportUnits([{ projectName: null, filePaths, sourceRoot: "/" }])[0]!.sourceKind;
  expect([kindOf("/a.ZIP"), kindOf("/a.zip", "/b.stl"), kindOf("/a.stl")]).toEqual(["archive", "local", "local"]);
});
