import { readlinkSync, realpathSync } from "node:fs";
import { join, parse, resolve, sep } from "node:path";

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

/**
 * The path with every link followed. Windows knows no such paths on the drives of some programs, for encrypted or remote files
 * or in memory, and says "EISDIR": there Node.js follows the links by itself.
 */
export function realPathOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EISDIR") throw error;
    return realpathSync(path);
  }
}

/** The real path, also of what doesn't exist yet: a link to a missing file counts, since writing would create that file. */
export function followLinks(path: string): string {
  const whole = realPath(path);
  if (whole !== null) return whole;
  const { root } = parse(path);
  const parts = path.slice(root.length).split(sep);
  let folder = realPathOf(root);
  // Downwards, since nothing lies below what is missing: a hostile name can go on for a hundred thousand folders.
  for (const [index, part] of parts.entries()) {
    const next = join(folder, part);
    const found = realPath(next);
    if (found === null) return placeOfMissing(next, folder, parts.slice(index + 1).join(sep));
    folder = found;
  }
  return folder; // it was made meanwhile
}

/** Where a missing file or folder will be, and what lies below it. */
function placeOfMissing(missing: string, folder: string, below: string): string {
  const target = linkTarget(missing);
  return target === null ? join(missing, below) : followLinks(resolve(folder, target, below));
}

/** Null for what is missing. */
function realPath(path: string): string | null {
  try {
    return realPathOf(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    return null;
  }
}

function linkTarget(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
