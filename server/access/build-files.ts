import { createHash } from "node:crypto";
import { lstatSync, readdirSync, readFileSync } from "node:fs";
import { join, resolve, sep } from "node:path";
import { isPlainRecord } from "../../common/exact-record.ts";

/** What identifies the content of one file of a build. */
export interface BuildFileEntry {
  bytes: number;
  sha256: string;
}

/** Files by their path below a folder, with "/" between its segments. */
export type BuildFileMap = Record<string, BuildFileEntry>;

/** A SHA-256 as we write it. */
export const HEX = /^[0-9a-f]{64}$/;

const MAX_FILES = 25_000;
const MAX_BYTES = 2 * 1024 ** 3;
const MAX_DEPTH = 32;
const MAX_PATH_LENGTH = 1024;

export function digest(content: string | Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}

/** The path below the folder. Fails for one that is written in any but the plainest way, or that leads out. */
export function safePath(root: string, relative: string): string {
  if (!isPlainPath(relative)) throw new Error("BUILD_PATH_INVALID");
  const path = resolve(root, relative);
  if (!path.startsWith(resolve(root) + sep)) throw new Error("BUILD_PATH_ESCAPE");
  return path;
}

/** The path of a real file below the folder. No link may stand on the way to it. */
export function regularPath(root: string, relative: string): string {
  const path = safePath(root, relative);
  if (lstatSync(resolve(root)).isSymbolicLink()) throw new Error("BUILD_REPARSE");
  const segments = relative.split("/");
  for (let length = 1; length <= segments.length; length++) {
    const found = lstatSync(join(root, ...segments.slice(0, length)));
    if (length === segments.length ? !found.isFile() : !found.isDirectory()) throw new Error("BUILD_FILE_INVALID");
  }
  return path;
}

/** Reads a file whole, and refuses one that changes meanwhile: half old and half new it would be nobody's. */
export function fileIdentity(root: string, relative: string): BuildFileEntry {
  const path = regularPath(root, relative);
  const before = lstatSync(path);
  if (before.size > MAX_BYTES) throw new Error("BUILD_BYTE_LIMIT");
  const content = readFileSync(path);
  const after = lstatSync(regularPath(root, relative));
  const isSame = content.length === before.size && after.size === before.size && after.mtimeMs === before.mtimeMs;
  if (!isSame) throw new Error("BUILD_FILE_CHANGED");
  return { bytes: content.length, sha256: digest(content) };
}

/** Every file of a folder, or of one below it; `exclude` tells by its path what to leave out. */
export function collectFiles(
  root: string,
  { below = "", exclude = [] }: { below?: string; exclude?: readonly RegExp[] } = {},
): BuildFileMap {
  const files = emptyMap();
  let entries = 0;
  let bytes = 0;
  walk(below, 0);
  return files;

  function walk(folder: string, depth: number): void {
    if (depth > MAX_DEPTH) throw new Error("BUILD_DEPTH_LIMIT");
    const path = folder ? safePath(root, folder) : resolve(root);
    if (!lstatSync(path).isDirectory()) throw new Error("BUILD_DIRECTORY_INVALID");
    for (const name of readdirSync(path).sort()) {
      if (++entries > MAX_FILES) throw new Error("BUILD_FILE_LIMIT");
      const entry = folder ? `${folder}/${name}` : name;
      if (!exclude.some((pattern) => pattern.test(entry) || pattern.test(`${entry}/`))) visit(entry, depth);
    }
  }

  function visit(entry: string, depth: number): void {
    const found = lstatSync(safePath(root, entry));
    if (found.isSymbolicLink()) throw new Error("BUILD_REPARSE");
    if (found.isDirectory()) walk(entry, depth + 1);
    else if (found.isFile()) add(entry, fileIdentity(root, entry));
    else throw new Error("BUILD_FILE_INVALID");
  }

  function add(entry: string, identity: BuildFileEntry): void {
    bytes += identity.bytes;
    if (bytes > MAX_BYTES) throw new Error("BUILD_BYTE_LIMIT");
    files[entry] = identity;
  }
}

/** Any name can be a file's, "__proto__" too. */
export function emptyMap(): BuildFileMap {
  return Object.create(null);
}

export function validateFiles(files: unknown): asserts files is BuildFileMap {
  if (!isPlainRecord(files)) throw new Error("BUILD_MAP_INVALID");
  const names = Object.keys(files);
  if (names.length === 0 || names.length > MAX_FILES) throw new Error("BUILD_FILE_LIMIT");
  const seen = new Set<string>();
  let bytes = 0;
  for (const name of names) {
    if (!isPlainPath(name)) throw new Error("BUILD_PATH_INVALID");
    const folded = name.toLowerCase(); // some systems take both names for one file
    if (seen.has(folded)) throw new Error("BUILD_DUPLICATE_PATH");
    seen.add(folded);
    const entry = files[name];
    if (!isFileEntry(entry)) throw new Error("BUILD_DIGEST_INVALID");
    bytes += entry.bytes;
    if (bytes > MAX_BYTES) throw new Error("BUILD_BYTE_LIMIT");
  }
}

/** Fails at the first file that isn't what the map says. */
export function verifyFiles(root: string, files: unknown): void {
  validateFiles(files);
  for (const [name, expected] of Object.entries(files)) {
    const { bytes, sha256 } = fileIdentity(root, name);
    if (bytes !== expected.bytes || sha256 !== expected.sha256) throw new Error("BUILD_FILE_MISMATCH");
  }
}

function isPlainPath(path: string): boolean {
  return (
    path.length <= MAX_PATH_LENGTH &&
    !/[\\:\0]/.test(path) &&
    path.split("/").every((segment) => !["", ".", ".."].includes(segment))
  );
}

function isFileEntry(entry: unknown): entry is BuildFileEntry {
  if (!isPlainRecord(entry)) return false;
  const { bytes, sha256 } = entry;
  return Number.isSafeInteger(bytes) && (bytes as number) >= 0 && typeof sha256 === "string" && HEX.test(sha256);
}
