import { lstat, opendir } from "node:fs/promises";
import { join, resolve } from "node:path";

/** What a path is that the user has chosen for an import. */
export type EagleLibraryClassification =
  { kind: "eagle-library" | "folder"; absolutePath: string } | { kind: "invalid"; code: "IMPORT_DIRECTORY_NOT_FOUND" };

const MAX_PATH_LENGTH = 4096;
const INVALID = { kind: "invalid", code: "IMPORT_DIRECTORY_NOT_FOUND" } as const;

/** Never fails. A link is no folder here, even when it leads to one. */
export async function classifyEagleLibraryPath(value: unknown): Promise<EagleLibraryClassification> {
  const path = typeof value === "string" ? value.trim() : "";
  if (!path || path.length > MAX_PATH_LENGTH) return INVALID;
  const absolutePath = resolve(path);
  if (!(await isFolder(absolutePath))) return INVALID;
  const isLibrary = /\.library$/i.test(absolutePath) || (await signatureExists(join(absolutePath, "images")));
  return { kind: isLibrary ? "eagle-library" : "folder", absolutePath };
}

/** Whether a folder holds an entry of an Eagle library: a folder "*.info" with a "metadata.json" in it. */
async function signatureExists(imagesFolder: string): Promise<boolean> {
  try {
    for await (const entry of await opendir(imagesFolder)) {
      if (!entry.isDirectory() || !/\.info$/i.test(entry.name)) continue;
      if (await isFile(join(imagesFolder, entry.name, "metadata.json"))) return true;
    }
  } catch {
    // What can't be read can't be recognised.
  }
  return false;
}

async function isFolder(path: string): Promise<boolean> {
  const found = await lstat(path).catch(() => null);
  return found?.isDirectory() ?? false;
}

async function isFile(path: string): Promise<boolean> {
  const found = await lstat(path).catch(() => null);
  return found?.isFile() ?? false;
}
