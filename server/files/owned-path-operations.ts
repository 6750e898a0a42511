import { lstatSync, readdirSync, type Stats } from "node:fs";
import { dirname, isAbsolute, join, posix, relative, resolve, sep, win32 } from "node:path";
import { isDeviceName } from "./device-name.ts";
import { removeWhenFree } from "./held-files.ts";

const MAX_DEPTH = 64;

/** Something that the library owns, named relative to one of its folders. */
export interface OwnedTarget {
  root: string;
  name: string;
  recursive?: boolean;
}

/** The absolute path of a name strictly below a folder of the library; no part of the way may be a link. */
export function ownedPath(root: string, name: unknown): string {
  if (typeof name !== "string" || !isPlainRelativeName(name)) throw refused();
  const base = resolve(root);
  const target = resolve(base, name);
  const inside = relative(base, target);
  if (inside === "" || inside === ".." || inside.startsWith(`..${sep}`) || isAbsolute(inside)) throw refused();
  for (const path of withAncestors(target)) {
    if (inspect(path)?.isSymbolicLink()) throw refused();
  }
  return target;
}

export function removeOwnedPath(root: string, name: string, recursive = false): void {
  checkRemoval(root, name, recursive);
  // Checked once more right before: the walk through a large folder takes its time.
  removeWhenFree(ownedPath(root, name), { recursive });
}

/** The path of an asset's sidecar. */
export function metadataPath(dirs: { metadata: string }, id: unknown): string {
  if (typeof id !== "string" || !isFileName(id)) throw new Error("INVALID_METADATA_ID");
  return ownedPath(dirs.metadata, `${id}.json`);
}

const refused = () => Object.assign(new Error("OWNED_PATH_REFUSED"), { code: "OWNED_PATH_REFUSED", statusCode: 400 });

/** Throws when a target may not be removed, with all that is in it. */
export function checkRemoval(root: string, name: unknown, recursive: boolean | undefined): void {
  const target = ownedPath(root, name);
  if (!recursive) return;
  const pending = [{ path: target, depth: 0 }];
  while (pending.length > 0) {
    const { path, depth } = pending.pop()!;
    if (depth > MAX_DEPTH) throw refused();
    const entry = inspect(path);
    if (!entry) continue;
    if (!entry.isDirectory() && !entry.isFile()) throw refused();
    if (entry.isDirectory()) {
      for (const member of readdirSync(path)) pending.push({ path: join(path, member), depth: depth + 1 });
    }
  }
}

function isPlainRelativeName(name: string): boolean {
  if (name === "" || name.includes("\0") || name.includes(":")) return false;
  if (posix.isAbsolute(name) || win32.isAbsolute(name)) return false;
  return !name.split(/[/\\]/).includes("..");
}

function isFileName(id: string): boolean {
  const hasUnsafeCharacter = [...id].some((character) => character < " " || '"<>:/\\|?*'.includes(character));
  return id !== "" && !hasUnsafeCharacter && !isDeviceName(id);
}

/** The path itself and every folder above it, up to the root. */
export function* withAncestors(path: string): Generator<string> {
  for (let current = path; ; current = dirname(current)) {
    yield current;
    if (dirname(current) === current) return;
  }
}

function inspect(path: string): Stats | undefined {
  return lstatSync(path, { throwIfNoEntry: false });
}
