import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { Failure } from "../../../common/failure.ts";
import { isStorageFolder } from "../../assets/places/storage-folder.ts";
import type { IsOwnFolder } from "../own-folders.ts";
import { sortInTurns } from "./sort-in-turns.ts";

/** What keeps a careless choice of a huge folder from occupying the server. */
export const FOLDER_SCAN_LIMITS = Object.freeze({
  maxEntries: 250_000,
  maxDepth: 64,
  maxDurationMs: 120_000,
  /** Others get a turn after so many entries. */
  yieldEvery: 250,
});

/**
 * How files become units: a project for each top-level folder and a unit for each file beside them, one project out of
 * everything, or a unit for each file.
 */
export type GroupingStrategy = "auto" | "single_project" | "file_per_asset";

/** The group of all files when the whole folder is one project. */
export const ROOT_PROJECT_GROUP = "::plivora-root-project::";

/**
 * Recognised files by the project that they belong to; no group is empty. The key is the name of a top-level folder,
 * `ROOT_PROJECT_GROUP`, or null for files that stand for themselves.
 */
export type FolderGroups = Map<string | null, string[]>;

interface UnrecognizedFile {
  fullPath: string;
  /** Below the chosen folder, with forward slashes. */
  relativePath: string;
  name: string;
  /** In lower case, without the dot. */
  ext: string;
  size: number;
}

/** Something that the walk had to leave out, or whose size it couldn't read. */
export interface FolderScanWarning {
  /** "." is the chosen folder itself. */
  relativePath: string;
  reason:
    | "directory_unreadable"
    | "symbolic_link_not_followed"
    | "storage_folder"
    | "folder_depth_limit"
    | "file_unreadable"
    | "unsupported_filesystem_entry";
  /** What the operating system said. */
  code: string | null;
}

export interface FolderInventory {
  groups: FolderGroups;
  unrecognizedFiles: UnrecognizedFile[];
  /** The archives among the recognised files. */
  zipFiles: string[];
  warnings: FolderScanWarning[];
  visitedEntries: number;
}

export interface FolderScanOptions {
  groupingStrategy?: GroupingStrategy;
  isRecognized: (fileName: string) => boolean;
  /** Files and folders that count as not there. */
  isIgnored?: (name: string) => boolean;
  /** Folders of the library itself: they count as not there. */
  isOwnFolder?: IsOwnFolder;
  limits?: Partial<Record<keyof typeof FOLDER_SCAN_LIMITS, number>>;
  readDirectory?: (path: string) => Promise<FolderEntry[]>;
  statFile?: (path: string) => Promise<{ size: number }>;
  yieldControl?: () => Promise<unknown>;
  now?: () => number;
}

type FolderEntry = Pick<Dirent, "name" | "isSymbolicLink" | "isDirectory" | "isFile">;

interface PendingFolder {
  path: string;
  relativePath: string;
  level: number;
  group: string | null;
}

const collator = new Intl.Collator();

const tooManyEntries = (entries: number, maxEntries: number) =>
  new Failure(422, "Selected folder contains too many entries to scan safely.", {
    code: "FOLDER_SCAN_ENTRY_LIMIT",
    detail: { entries, maxEntries },
  });
const tookTooLong = (elapsedMs: number, maxDurationMs: number) =>
  new Failure(422, "Folder inspection took too long. Choose a smaller folder and try again.", {
    code: "FOLDER_SCAN_TIME_LIMIT",
    detail: { elapsedMs, maxDurationMs },
  });

/**
 * Walks a folder and sorts what lies in it. Recognised files aren't opened. What can't be read becomes a warning; only
 * a folder beyond the limits fails.
 */
export async function scanFolderInventory(folderPath: string, options: FolderScanOptions): Promise<FolderInventory> {
  const {
    groupingStrategy = "auto",
    isRecognized,
    isIgnored = () => false,
    isOwnFolder = () => false,
    readDirectory = (path) => readdir(path, { withFileTypes: true }),
    statFile = stat,
    yieldControl = nextTurn,
    now = Date.now,
  } = options;
  if (!isRecognized) throw new TypeError("isRecognized is required.");
  const limits = { ...FOLDER_SCAN_LIMITS, ...options.limits };
  const startedAt = now();
  const found: FolderInventory = {
    groups: new Map(),
    unrecognizedFiles: [],
    zipFiles: [],
    warnings: [],
    visitedEntries: 0,
  };

  const pending: PendingFolder[] = [{ path: folderPath, relativePath: "", level: 0, group: null }];
  for (let folder = pending.pop(); folder; folder = pending.pop()) {
    const entries = await listEntries(folder);
    // It may be another library's, and have the only copies of what the user wants to bring in.
    if (folder.level > 0 && isStorageFolder(entries.map(({ name }) => name))) {
      warn(folder.relativePath, "storage_folder");
      continue;
    }
    for (const entry of entries) {
      if (isIgnored(entry.name)) continue;
      found.visitedEntries += 1;
      requireWithinLimits();
      await take(entry, folder);
      if (found.visitedEntries % limits.yieldEvery === 0) await yieldControl();
    }
  }
  return withModelBuffers(await inOrder(found), groupingStrategy);

  async function listEntries({ path, relativePath }: PendingFolder): Promise<FolderEntry[]> {
    try {
      return await sortInTurns(
        await readDirectory(path),
        by((entry) => entry.name),
      );
    } catch (error) {
      warn(relativePath || ".", "directory_unreadable", error);
      return [];
    }
  }

  function requireWithinLimits(): void {
    if (found.visitedEntries > limits.maxEntries) throw tooManyEntries(found.visitedEntries, limits.maxEntries);
    const elapsedMs = now() - startedAt;
    if (elapsedMs > limits.maxDurationMs) throw tookTooLong(elapsedMs, limits.maxDurationMs);
  }

  async function take(entry: FolderEntry, folder: PendingFolder): Promise<void> {
    const { name } = entry;
    const path = join(folder.path, name);
    const relativePath = folder.relativePath ? `${folder.relativePath}/${name}` : name;
    if (entry.isSymbolicLink()) warn(relativePath, "symbolic_link_not_followed");
    else if (entry.isDirectory())
      enter({ path, relativePath, level: folder.level + 1, group: groupBelow(folder, name) });
    else if (!entry.isFile()) warn(relativePath, "unsupported_filesystem_entry");
    else if (isRecognized(name)) addToGroup(folder, path);
    else found.unrecognizedFiles.push({ fullPath: path, relativePath, name, ...(await measure(path, relativePath)) });
  }

  function enter(folder: PendingFolder): void {
    if (folder.level > limits.maxDepth) warn(folder.relativePath, "folder_depth_limit");
    else if (!isOwnFolder(folder.relativePath)) pending.push(folder);
  }

  function groupBelow(folder: PendingFolder, name: string): string | null {
    if (groupingStrategy !== "auto") return null;
    return folder.level === 0 ? name : folder.group;
  }

  function addToGroup(folder: PendingFolder, path: string): void {
    const key = groupingStrategy === "single_project" ? ROOT_PROJECT_GROUP : folder.group;
    const group = found.groups.get(key);
    if (group) group.push(path);
    else found.groups.set(key, [path]);
    if (extensionOf(path) === "zip") found.zipFiles.push(path);
  }

  async function measure(path: string, relativePath: string): Promise<{ ext: string; size: number }> {
    const ext = extensionOf(path);
    try {
      return { ext, size: (await statFile(path)).size };
    } catch (error) {
      warn(relativePath, "file_unreadable", error);
      return { ext, size: 0 };
    }
  }

  function warn(relativePath: string, reason: FolderScanWarning["reason"], error?: unknown): void {
    found.warnings.push({ relativePath, reason, code: (error as NodeJS.ErrnoException | undefined)?.code ?? null });
  }
}

/** Groups and warnings stay as the walk met them: units are numbered in that order. */
async function inOrder(found: FolderInventory): Promise<FolderInventory> {
  const byPath = by((path: string) => path);
  for (const [key, paths] of found.groups) found.groups.set(key, await sortInTurns(paths, byPath));
  return {
    ...found,
    unrecognizedFiles: await sortInTurns(
      found.unrecognizedFiles,
      by((file) => file.relativePath),
    ),
    zipFiles: await sortInTurns(found.zipFiles, byPath),
  };
}

/**
 * A glTF model keeps its meshes in files whose ending alone says nothing. In a project that holds one, they come along
 * behind all others: duplicates are found by the first file.
 */
function withModelBuffers(found: FolderInventory, groupingStrategy: GroupingStrategy): FolderInventory {
  const isGltf = (path: string) => extensionOf(path) === "gltf";
  const projects = new Map([...found.groups].filter(([key, paths]) => key !== null && paths.some(isGltf)));
  const unrecognizedFiles: UnrecognizedFile[] = [];
  for (const file of found.unrecognizedFiles) {
    const project = file.ext === "bin" ? projects.get(projectOf(file, groupingStrategy)) : undefined;
    if (project) project.push(file.fullPath);
    else unrecognizedFiles.push(file);
  }
  return { ...found, unrecognizedFiles };
}

/** The group that the file would be in if it were recognised. */
function projectOf({ relativePath }: UnrecognizedFile, groupingStrategy: GroupingStrategy): string | null {
  if (groupingStrategy === "single_project") return ROOT_PROJECT_GROUP;
  return groupingStrategy === "auto" && relativePath.includes("/") ? relativePath.split("/", 1)[0]! : null;
}

/** Names that only differ in how their letters are composed count as equal to the collator, but need an order too. */
function by<Item>(textOf: (item: Item) => string) {
  return (one: Item, other: Item): number => {
    const [text, otherText] = [textOf(one), textOf(other)];
    return collator.compare(text, otherText) || (text < otherText ? -1 : 1);
  };
}

/** In lower case, without the dot. */
export function extensionOf(path: string): string {
  return extname(path).slice(1).toLowerCase();
}
