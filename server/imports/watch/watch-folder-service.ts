import { randomUUID } from "node:crypto";
import { basename, dirname, join, resolve } from "node:path";
import type { WatchFolder } from "../../../common/desktop-records.ts";
import { comparablePath } from "../folder/portable-path.ts";
import { chooseWatchFolder } from "./watch-folder-choice.ts";
import {
  type ChangedFiles,
  type FileState,
  findChangedFiles,
  takeWatchInventory,
  type WatchInventory,
} from "./watch-inventory.ts";
import {
  readWatchedFolders,
  restingStatus,
  toPublicWatchFolder,
  type WatchedFolder,
  writeWatchedFolders,
} from "./watched-folder.ts";

/** The new and changed files of one folder. The three lists have the same order. */
export interface WatchFolderBatch {
  folder: WatchFolder;
  rootPath: string;
  relativePaths: string[];
  absolutePaths: string[];
  /** What the files looked like: one that looks different by now is still being written. */
  expected: FileState[];
}

export interface WatchBatchResult {
  runId?: string | null;
  jobId?: string | null;
  /** The collection that the import used; later batches go there too. */
  collectionId?: string | null;
}

interface WatchFolderOptions {
  /** The list of folders is kept in this file, in the library's own folder. */
  statePath: string;
  /** Those of its folders that may lie elsewhere. */
  libraryFolders?: readonly string[];
  /** Imports a batch. When it fails, it gets the same files again at the next poll. */
  onBatch: (batch: WatchFolderBatch) => Promise<WatchBatchResult>;
  /** Learns of every change that a user can see. */
  onStateChange?: (folders: WatchFolder[]) => void;
  intervalMs?: number;
  maximumFiles?: number;
}

/** A folder, and what the polls have seen of it since the program started. */
interface Watch {
  folder: WatchedFolder;
  known: WatchInventory;
  /** The changes that the last poll saw, and how many polls in a row saw exactly those. */
  candidate: string | null;
  sightings: number;
  isBusy: boolean;
}

const INTERVAL_MS = 5_000;
const MAXIMUM_FILES = 20_000;
/** A file that is still being written looks different from one poll to the next. */
const SIGHTINGS_TO_SETTLE = 2;

const NO_PERMISSION = "Plivora does not have permission to read this watched folder.";
const NO_SPACE = "Not enough temporary disk space to import the watched files.";
const FAILURE_MESSAGES = new Map([
  ["ENOENT", "The watched folder or a source file is unavailable. Plivora will retry automatically."],
  ["EACCES", NO_PERMISSION],
  ["EPERM", NO_PERMISSION],
  ["WATCH_FOLDER_LIMIT", "This watched folder exceeds the 20,000-file safety limit."],
  ["IMPORT_DISK_SPACE_LOW", NO_SPACE],
  ["ENOSPC", NO_SPACE],
  ["WATCH_SOURCE_CHANGED", "A source file changed during copying. Plivora will retry when it is stable."],
]);

const listUnread = () => new Error("The list of watched folders couldn't be read. Start Plivora again to change it.");

/** Watches folders by looking at them again and again, and hands over what is new once it has settled. */
export function createWatchFolderService({
  statePath,
  libraryFolders = [],
  onBatch,
  onStateChange,
  intervalMs = INTERVAL_MS,
  maximumFiles = MAXIMUM_FILES,
}: WatchFolderOptions) {
  if (!statePath || typeof onBatch !== "function") throw new Error("statePath and onBatch are required.");
  const ownFolders = [dirname(resolve(statePath)), ...libraryFolders];
  let isListKnown = true;
  let watches = readList();
  let timer: NodeJS.Timeout | undefined;
  return { add, list, poll, remove, setPaused, start, stop };

  function list(): WatchFolder[] {
    return watches.map(({ folder }) => toPublicWatchFolder(folder));
  }

  /** Answers the folder that is watched already when the path differs from it in letter case only. */
  async function add(
    path: string,
    { collectionId = null }: { collectionId?: string | null } = {},
  ): Promise<WatchFolder> {
    const rootPath = await chooseWatchFolder(path);
    const known = watches.find(({ folder }) => comparablePath(folder.rootPath) === comparablePath(rootPath));
    if (known) return toPublicWatchFolder(known.folder);
    const folder: WatchedFolder = {
      id: randomUUID(),
      displayName: basename(rootPath) || "Watched folder",
      collectionId,
      paused: false,
      status: "watching",
      lastRunId: null,
      lastImportedAt: null,
      lastError: null,
      snapshot: null,
      createdAt: new Date().toISOString(),
      rootPath,
    };
    changeList([...watches, toWatch(folder)]);
    return toPublicWatchFolder(folder);
  }

  /** False for an unknown id. A batch that is being imported runs to its end. */
  function remove(id: string): boolean {
    const remaining = watches.filter(({ folder }) => folder.id !== id);
    if (remaining.length === watches.length) return false;
    changeList(remaining);
    return true;
  }

  function setPaused(id: string, paused: boolean): WatchFolder | null {
    const watch = watches.find(({ folder }) => folder.id === id);
    if (!watch) return null;
    Object.assign(watch.folder, { paused, status: restingStatus({ paused }), lastError: null });
    forgetChanges(watch);
    writeList(watches);
    announce();
    return toPublicWatchFolder(watch.folder);
  }

  function start(): void {
    if (timer) return;
    watches = readList();
    timer = setInterval(poll, intervalMs).unref();
    void poll();
  }

  function stop(): void {
    clearInterval(timer);
    timer = undefined;
  }

  /** Never fails. A folder whose import takes long doesn't hold up the others: the next poll leaves it alone. */
  async function poll(): Promise<void> {
    for (const watch of watches) await pollFolder(watch);
  }

  async function pollFolder(watch: Watch): Promise<void> {
    const { folder } = watch;
    if (folder.paused || watch.isBusy) return;
    watch.isBusy = true;
    try {
      const inventory = await takeWatchInventory(folder.rootPath, { maximumFiles, libraryFolders: ownFolders });
      // Looking takes a while, in which the user may have paused or removed the folder.
      if (folder.paused || !watches.includes(watch)) return;
      const changed = findChangedFiles(inventory, watch.known);
      if (changed.paths.length === 0) rest(watch, inventory);
      else if (hasSettled(watch, changed)) await importBatch(watch, inventory, changed);
      else show(watch, { status: "settling" }, { isSaved: false });
    } catch (error) {
      const lastError = safeErrorMessage(error);
      show(watch, { status: folder.paused ? "paused" : "error", lastError });
    } finally {
      watch.isBusy = false;
    }
  }

  function rest(watch: Watch, inventory: WatchInventory): void {
    watch.known = inventory;
    forgetChanges(watch);
    if (watch.folder.status !== "watching") show(watch, { status: "watching", lastError: null });
  }

  async function importBatch(watch: Watch, inventory: WatchInventory, { paths, states }: ChangedFiles): Promise<void> {
    const { folder } = watch;
    show(watch, { status: "importing", lastError: null });
    const { runId, jobId, collectionId } = await onBatch({
      folder: toPublicWatchFolder(folder),
      rootPath: folder.rootPath,
      relativePaths: paths,
      absolutePaths: paths.map((path) => join(folder.rootPath, path)),
      expected: states,
    });
    watch.known = inventory;
    forgetChanges(watch);
    show(watch, {
      status: restingStatus(folder),
      snapshot: inventory,
      lastRunId: runId ?? jobId ?? null,
      collectionId: collectionId ?? folder.collectionId,
      lastImportedAt: new Date().toISOString(),
    });
  }

  /** Changes what a poll has to tell of a folder. The list is written with the next change when it can't be now. */
  function show({ folder }: Watch, changes: Partial<WatchedFolder>, { isSaved = true } = {}): void {
    Object.assign(folder, changes);
    try {
      if (isSaved) writeList(watches);
    } catch (error) {
      console.warn("[watch-folders] The list could not be saved:", (error as Error).message);
    }
    announce();
  }

  /** A list that can't be written stays as it was. */
  function changeList(changed: Watch[]): void {
    writeList(changed);
    watches = changed;
    announce();
  }

  function readList(): Watch[] {
    const folders = readWatchedFolders(statePath);
    isListKnown = folders !== null;
    return (folders ?? []).map(toWatch);
  }

  /** One that couldn't be read isn't replaced: that would lose the folders in it. */
  function writeList(list: readonly Watch[]): void {
    if (!isListKnown) throw listUnread();
    writeWatchedFolders(
      statePath,
      list.map(({ folder }) => folder),
    );
  }

  function announce(): void {
    try {
      onStateChange?.(list());
    } catch {
      // Whoever shows the list can ask for it again.
    }
  }
}

function toWatch(folder: WatchedFolder): Watch {
  return { folder, known: folder.snapshot ?? new Map(), candidate: null, sightings: 0, isBusy: false };
}

/** Counts the polls in a row that saw the same changes. */
function hasSettled(watch: Watch, { signature }: ChangedFiles): boolean {
  watch.sightings = signature === watch.candidate ? watch.sightings + 1 : 1;
  watch.candidate = signature;
  return watch.sightings >= SIGHTINGS_TO_SETTLE;
}

function forgetChanges(watch: Watch): void {
  watch.candidate = null;
  watch.sightings = 0;
}

function safeErrorMessage(error: unknown): string {
  const { code } = Object(error) as { code?: string };
  return FAILURE_MESSAGES.get(code ?? "") ?? "Watch folder import failed. Plivora will retry automatically.";
}
