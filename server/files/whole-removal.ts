import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync, statSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { checkRemoval, type OwnedTarget, ownedPath } from "./owned-path-operations.ts";

/** In each folder of the library: a folder for every removal under way, whose files keep their paths below it. */
const REMOVALS_FOLDER = ".removals";
/** How that folder ends: files that are leaving may have to come back. */
const LEAVING = ".leaving";
const GONE = ".gone";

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
  const folderOf = (root: string, ending: string) => join(root, REMOVALS_FOLDER, id + ending);
  try {
    for (const { root, name, recursive } of targets) {
      // Checked once more right before: the walk through a large folder takes its time.
      for (const path of listFiles(ownedPath(root, name), recursive)) {
        move(path, join(folderOf(root, LEAVING), relative(root, path)));
      }
    }
  } catch (error) {
    for (const root of roots) bringBack(root, folderOf(root, LEAVING));
    throw error;
  }
  // What can't be removed now, or isn't when the process ends, goes at the next start.
  for (const root of roots) attempt(() => renameSync(folderOf(root, LEAVING), folderOf(root, GONE)));
  for (const { root, name, recursive } of targets) if (recursive) attempt(() => removeAll(ownedPath(root, name)));
  for (const root of roots) attempt(() => removeAll(folderOf(root, GONE)));
  for (const root of roots) attempt(() => rmdirSync(join(root, REMOVALS_FOLDER)));
}

export function hasUnendedRemovals(root: string): boolean {
  return existsSync(join(root, REMOVALS_FOLDER));
}

/** Ends what the end of the previous process has cut off: files that were only leaving are where they were. */
export function endRemovals(roots: readonly string[]): void {
  const removals = roots.filter(hasUnendedRemovals).flatMap((root) => {
    const folder = join(root, REMOVALS_FOLDER);
    return readdirSync(folder).map((name) => ({ root, path: join(folder, name), name }));
  });
  // It was decided for all folders of the library when the first was marked.
  const gone = new Set(removals.map(({ name }) => name).filter((name) => name.endsWith(GONE)));
  for (const { root, path, name } of removals) {
    if (gone.has(name.replace(LEAVING, GONE))) attempt(() => removeAll(path));
    else bringBack(root, path);
  }
  for (const root of roots) attempt(() => rmdirSync(join(root, REMOVALS_FOLDER)));
}

function listFiles(path: string, recursive = false): string[] {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found?.isDirectory()) return found ? [path] : [];
  if (!recursive) throw isFolder(path);
  const entries = readdirSync(path, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name));
}

function move(from: string, to: string): void {
  try {
    mkdirSync(dirname(to), { recursive: true });
    renameSync(from, to);
  } catch (error) {
    throw notRemovable(from, error as Error);
  }
}

/** A file whose name somebody else has taken meanwhile stays where it is, and none is lost. */
function bringBack(root: string, leaving: string): void {
  for (const path of listFiles(leaving, true)) {
    const home = join(root, relative(leaving, path));
    if (!existsSync(home)) attempt(() => move(path, home));
  }
  removeEmptyFolders(leaving);
  attempt(() => rmdirSync(dirname(leaving)));
}

function removeEmptyFolders(path: string): void {
  attempt(() => {
    for (const entry of readdirSync(path, { withFileTypes: true })) {
      if (entry.isDirectory()) removeEmptyFolders(join(path, entry.name));
    }
    rmdirSync(path); // fails for a folder that isn't empty
  });
}

function removeAll(path: string): void {
  rmSync(path, { recursive: true, force: true });
}

function attempt(work: () => void): void {
  try {
    work();
  } catch {}
}
