import { readlinkSync, realpathSync } from "node:fs";
import { basename, dirname, join, resolve, sep } from "node:path";

/** The absolute path of a relative name strictly below a folder. Links are not looked at: `containedPath` does that too. */
export function safeJoin(base: string, rel: string | null | undefined): string {
  if (!rel) throw new Error("Empty path");
  const path = resolve(base, rel);
  if (!isBelow(base, path)) throw climbsOut();
  return path;
}

/** Like `safeJoin`, and refuses a name that leaves the folder through a link. The file needn't exist yet. */
export function containedPath(base: string, rel: string | null | undefined): string {
  const path = safeJoin(base, rel);
  if (!isReallyWithin(base, path)) throw climbsOut();
  return path;
}

/** Whether a path is a folder or lies below it, by its text alone. */
export function isWithin(folder: string, path: string): boolean {
  return resolve(folder) === resolve(path) || isBelow(folder, path);
}

/** Whether a path is a folder or lies below it when every link on the way is followed. */
export function isReallyWithin(folder: string, path: string): boolean {
  try {
    return isWithin(followLinks(resolve(folder)), followLinks(resolve(path)));
  } catch {
    // Links in a circle and folders that can't be read lead nowhere that we could vouch for.
    return false;
  }
}

const climbsOut = () => new Error("Path traversal detected");

function isBelow(folder: string, path: string): boolean {
  const root = resolve(folder);
  return resolve(path).startsWith(root.endsWith(sep) ? root : root + sep);
}

/** The real path, also of what doesn't exist yet: a link to a missing file counts, since writing would create that file. */
function followLinks(path: string): string {
  try {
    return realpathSync.native(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT" || dirname(path) === path) throw error;
  }
  const parent = followLinks(dirname(path));
  const target = linkTarget(path);
  return target === null ? join(parent, basename(path)) : followLinks(resolve(parent, target));
}

function linkTarget(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
