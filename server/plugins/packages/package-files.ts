import { lstatSync, readdirSync, readFileSync } from "node:fs";
import { join, relative, resolve } from "node:path";
import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { isValidPluginId } from "../../../common/plugin-platform.ts";
import type { ArchiveEntry } from "../../files/archive-reader.ts";
import { digest } from "../../files/exact-folder.ts";
import { whenScannedSync } from "../../files/held-files.ts";

/** A file of a package, wherever it lies. Its path was normalised. */
export interface PackageFile extends Pick<ArchiveEntry, "expandedBytes" | "read"> {
  path: string;
}

/** What a signature says of one file. The members are signed in this order. */
export interface PackageFileRecord {
  path: string;
  sha256: string;
  bytes: number;
}

/** Lies at the top of a signed package, and is the one file that isn't signed. */
export const PLUGIN_SIGNATURE_FILE = "plugin-signature.json";
export const MAX_PLUGIN_PACKAGE_BYTES = 128 * 1024 * 1024;
export const MAX_PLUGIN_FILE_BYTES = 32 * 1024 * 1024;

/**
 * The order of paths is signed, so every system has to sort alike. "en" sorts by the root rules of Unicode; "und", which
 * names them, falls back to the system's own language.
 */
const collator = new Intl.Collator("en");

export const signingError = (message: string, code = "PLUGIN_SIGNATURE_INVALID") => new Failure(400, message, { code });
export const packageTooLarge = () =>
  signingError("Plugin package exceeds the 128 MiB limit.", "PLUGIN_PACKAGE_TOO_LARGE");
export const duplicateFile = (path: string) => signingError(`Duplicate plugin file: ${path}`);

/** The path of a file below its package, with "/" between its segments. */
export function normalizePackagePath(value: unknown): string {
  const path = String(value ?? "").replaceAll("\\", "/");
  if (!path || /^\/|^[A-Za-z]:\/|\0/.test(path)) throw signingError(`Invalid plugin package path: ${value}`);
  const segments = path.split("/").filter(Boolean);
  if (segments.some((segment) => segment === "." || segment === "..")) {
    throw signingError(`Plugin package path escapes its root: ${value}`);
  }
  return segments.join("/");
}

/** Every file of a package but its signature, as it has to be signed. */
export function packageFileRecords(files: readonly PackageFile[]): PackageFileRecord[] {
  const records = new Map<string, PackageFileRecord>();
  let totalBytes = 0;
  for (const file of files) {
    const { path } = file;
    if (path === PLUGIN_SIGNATURE_FILE) continue;
    if (records.has(path)) throw duplicateFile(path);
    const content = readContent(file);
    totalBytes += content.length;
    if (totalBytes > MAX_PLUGIN_PACKAGE_BYTES) throw packageTooLarge();
    records.set(path, { path, sha256: digest(content), bytes: content.length });
  }
  return sortByPath([...records.values()]);
}

export function sortByPath(records: readonly PackageFileRecord[]): PackageFileRecord[] {
  return records.toSorted(
    // Different names can count as equal, and they need a fixed order as well.
    ({ path: one }, { path: other }) => collator.compare(one, other) || (one < other ? -1 : Number(one > other)),
  );
}

export function readPackageManifest(files: readonly PackageFile[]): UnknownRecord {
  const file = files.find(({ path }) => path === "manifest.json");
  if (!file) throw signingError("Signed plugin package must contain manifest.json.");
  const manifest = recordOrEmpty(parsePackageFile(file, "Invalid plugin manifest: "));
  if (!isValidPluginId(String(manifest.id ?? "")))
    throw signingError("Invalid plugin manifest: manifest.id is invalid");
  return manifest;
}

/** The content of a JSON file of the package; the problem begins the message when it is no JSON. */
export function parsePackageFile(file: PackageFile, problem: string): unknown {
  const text = readContent(file).toString("utf8");
  try {
    return JSON.parse(text);
  } catch (error) {
    throw signingError(problem + (error as Error).message);
  }
}

/** Every file of a package that lies in a folder. A link could bring in files that nobody has signed. */
export function listPackageFolder(directory: string): PackageFile[] {
  const root = resolve(directory);
  return filesBelow(root);

  function filesBelow(folder: string): PackageFile[] {
    return readdirSync(folder, { withFileTypes: true }).flatMap((found) => {
      const path = join(folder, found.name);
      if (found.isSymbolicLink()) throw signingError(`Symlinks are not allowed in plugin packages: ${found.name}`);
      if (found.isDirectory()) return filesBelow(path);
      if (!found.isFile()) return [];
      const name = normalizePackagePath(relative(root, path));
      return [
        { path: name, expandedBytes: lstatSync(path).size, read: () => whenScannedSync(() => readFileSync(path)) },
      ];
    });
  }
}

/** What stands before the names of an archive's files: nothing, or the one folder that the package was packed in. */
export function findPluginPackageRoot(names: readonly string[]): string {
  const paths = new Set(names.map(normalizePackagePath));
  if (paths.has("manifest.json")) return "";
  const [first = ""] = paths;
  const folder = `${first.split("/", 1)[0]}/`;
  if (!paths.has(`${folder}manifest.json`) || [...paths].some((path) => !path.startsWith(folder))) {
    throw signingError("Plugin ZIP must contain manifest.json at its root or under one wrapper directory.");
  }
  return folder;
}

function readContent({ path, expandedBytes, read }: PackageFile): Buffer {
  if (expandedBytes > MAX_PLUGIN_FILE_BYTES) {
    throw signingError(`Plugin file exceeds the 32 MiB limit: ${path}`, "PLUGIN_FILE_TOO_LARGE");
  }
  return read(MAX_PLUGIN_FILE_BYTES);
}
