import { randomUUID } from "node:crypto";
import { existsSync, lstatSync, mkdirSync, readdirSync, rmdirSync, statSync } from "node:fs";
import { basename, dirname, join, parse, relative } from "node:path";
import { isReallyWithin } from "./contained-path.ts";
import { listFiles } from "./folder-entries.ts";
import { removeWhenFree, renameWhenFreeSync } from "./held-files.ts";
import { checkRemoval, type OwnedTarget, ownedPath, removeOwnedPath } from "./owned-path-operations.ts";

/** In each folder of the library: a folder for every removal under way, whose files keep their paths below it. */
const REMOVALS_FOLDER = ".removals";
/** How that folder ends: files that are leaving may have to come back. */
const LEAVING = ".leaving";
/** How one of them ends when it is decided, for all folders of the library. */
const GONE = ".gone";
const DISK_FULL: readonly unknown[] = ["ENOSPC", "EDQUOT"];

const notRemovable = (path: string, { code, message }: NodeJS.ErrnoException) =>
  Object.assign(new Error(`"${basename(path)}" can't be removed: ${message.split(", ")[0]}`), { code });
const isFolder = (path: string) =>
  Object.assign(new Error("A folder is in the place of a file."), { code: "EISDIR", path });

/**
 * Removes all targets in order, or nothing when one of them is refused or a file can't be removed, such as one that
 * another program has open. That one can't be renamed either. So each file first moves away, by itself, since a folder may
 * be renamed with such a file in it; when one refuses, the others come back.
 */
export function removeOwnedPaths(targets: readonly OwnedTarget[]): void {
  for (const { root, name, recursive } of targets) checkRemoval(root, name, recursive);
  const id = randomUUID();
  const roots = [...new Set(targets.map(({ root }) => root))];
  try {
    for (const { root, name, recursive } of targets) {
      // Checked once more right before: the walk through a large folder takes its time.
      for (const path of filesOf(ownedPath(root, name), recursive)) {
        move(path, join(folderOf(root, id, LEAVING), relative(root, path)));
      }
    }
    const marked = roots.find((root) => existsSync(folderOf(root, id, LEAVING)));
    if (marked) move(folderOf(marked, id, LEAVING), folderOf(marked, id, GONE), targets[0]!.name);
  } catch (error) {
    bringBack(roots, id);
    if (!DISK_FULL.includes((error as NodeJS.ErrnoException).code)) throw error;
    // There is no room for folders to move to, and whoever empties the trash wants to make some.
    for (const { root, name, recursive } of targets) removeOwnedPath(root, name, recursive);
    return;
  }
  for (const { root, name, recursive } of targets) if (recursive) attempt(() => removeAll(ownedPath(root, name)));
  removeMoved(roots, id);
}

export function hasUnendedRemovals(root: string): boolean {
  return lstatSync(join(root, REMOVALS_FOLDER), { throwIfNoEntry: false })?.isDirectory() ?? false;
}

/** Ends what the end of the previous process has cut off: files that were only leaving are where they were. */
export function endRemovals(roots: readonly string[]): void {
  const names = roots.filter(hasUnendedRemovals).flatMap((root) => readdirSync(join(root, REMOVALS_FOLDER)));
  for (const id of new Set(names.map((name) => parse(name).name))) {
    if (names.includes(id + GONE)) removeMoved(roots, id);
    else bringBack(roots, id);
  }
  removeIfEmpty(roots); // all that was left may be the folder itself
}

function folderOf(root: string, id: string, ending: typeof LEAVING | typeof GONE): string {
  return join(root, REMOVALS_FOLDER, id + ending);
}

/** What can't be removed now, or isn't when the process ends, goes at the next start: so the mark goes last. */
function removeMoved(roots: readonly string[], id: string): void {
  attempt(() => {
    for (const ending of [LEAVING, GONE] as const) for (const root of roots) removeAll(folderOf(root, id, ending));
  });
  removeIfEmpty(roots);
}

/**
 * A file whose name somebody else has taken meanwhile stays where it is, and none is lost. The library may come from a
 * stranger, with links in it: no file comes from outside of its folder, or goes there.
 */
function bringBack(roots: readonly string[], id: string): void {
  for (const root of roots) {
    const leaving = folderOf(root, id, LEAVING);
    if (!isReallyWithin(root, leaving)) continue;
    for (const path of filesOf(leaving, true)) {
      const home = join(root, relative(leaving, path));
      if (!existsSync(home) && isReallyWithin(root, home)) attempt(() => move(path, home));
    }
    removeEmptyFolders(leaving);
  }
  removeIfEmpty(roots);
}

function removeIfEmpty(roots: readonly string[]): void {
  for (const root of roots) attempt(() => rmdirSync(join(root, REMOVALS_FOLDER)));
}

function filesOf(path: string, recursive = false): string[] {
  if (!recursive && statSync(path, { throwIfNoEntry: false })?.isDirectory()) throw isFolder(path);
  return listFiles(path);
}

function move(from: string, to: string, removed = from): void {
  try {
    mkdirSync(dirname(to), { recursive: true });
    renameWhenFreeSync(from, to);
  } catch (error) {
    throw notRemovable(removed, error as Error);
  }
}

/** The folder itself too, when nothing is left in it. */
export function removeEmptyFolders(path: string): void {
  attempt(() => {
    for (const entry of readdirSync(path, { withFileTypes: true })) {
      if (entry.isDirectory()) removeEmptyFolders(join(path, entry.name));
    }
    rmdirSync(path); // fails for a folder that isn't empty
  });
}

function removeAll(path: string): void {
  removeWhenFree(path, { recursive: true });
}

function attempt(work: () => void): void {
  try {
    work();
  } catch {}
}
