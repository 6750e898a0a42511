import { existsSync, statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { basename, dirname, extname, join, resolve } from "node:path";
import { isPlainRecord } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import { makeFolder } from "../core/managed-folders.ts";
import { createFileCopier } from "../files/file-copy.ts";
import { freeNameWithNumber } from "../files/free-name.ts";
import { removeWhenFree, renameWhenFree } from "../files/held-files.ts";
import { replaceFile } from "../files/replace-file.ts";
import { temporaryPath } from "../files/temporary-file.ts";

const PICTURE_TYPES: ReadonlyMap<string, string> = new Map([
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".png", "image/png"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".bmp", "image/bmp"],
]);

const noFolder = () => new Failure(404, "folder not found");
const notAFolder = () => new Failure(400, "not a directory");
const noPicture = () => new Failure(404, "not found");

const copyFile = createFileCopier();

/** The files that lie directly in a folder; links are left out. */
export async function listFolder(path: string) {
  const folder = resolve(path);
  const found = statSync(folder, { throwIfNoEntry: false });
  if (!found) throw noFolder();
  if (!found.isDirectory()) throw notAFolder();
  const entries = await readdir(folder, { withFileTypes: true });
  const files = entries
    .filter((entry) => entry.isFile())
    .map(async ({ name }) => ({ name, path: join(folder, name), size: (await stat(join(folder, name))).size }));
  return { folder, files: await Promise.all(files) };
}

/**
 * Copies files into a folder. One replaces what had its name there before, but never another of these files: of two with
 * one name the second gets a free one. What isn't there or can't be copied costs the others nothing.
 */
export async function copyIntoFolder(sources: readonly unknown[], destination: string) {
  const folder = resolve(destination);
  makeFolder(folder);
  const paths = sources
    .filter((source) => typeof source === "string")
    .filter((source) => existsSync(source))
    .map((source) => resolve(source));
  const isThere = (path: string) => dirname(path) === folder && isFile(path);
  const kept = new Set(paths.filter(isThere).map(toKey));
  const files: string[] = [];
  for (const path of paths) {
    const name = isThere(path) ? basename(path) : await copyOne(path);
    if (name) files.push(name);
  }
  return { copied: files.length, files };

  async function copyOne(path: string): Promise<string | null> {
    const isTaken = (name: string) => existsSync(join(folder, name));
    const name = kept.has(toKey(path)) ? freeNameWithNumber(basename(path), isTaken) : basename(path);
    try {
      if (!isFile(path)) throw new Error("no file");
      await copyOver(path, join(folder, name));
      kept.add(toKey(name));
      return name;
    } catch (error) {
      console.warn(`[copy-files] ${path}: ${(error as Error).message}`);
      return null;
    }
  }
}

/** Writes texts directly into a folder and answers how many. A name that leads elsewhere costs the others nothing. */
export function writeTextFiles(folder: string, texts: readonly unknown[]): number {
  makeFolder(resolve(folder));
  return texts.filter(writeOne).length;

  function writeOne(text: unknown): boolean {
    const { name, content } = isPlainRecord(text) ? text : {};
    try {
      if (typeof name !== "string" || /^\.{0,2}$|[/\\:]/.test(name)) throw new Error("no plain file name");
      if (typeof content !== "string") throw new Error("no text");
      replaceFile(join(folder, name), content);
      return true;
    } catch (error) {
      console.warn(`[write-text-files] ${name}: ${(error as Error).message}`);
      return false;
    }
  }
}

export function findPicture(path: string): { path: string; contentType: string } {
  const contentType = PICTURE_TYPES.get(extname(path).toLowerCase());
  if (!contentType || !isFile(path)) throw noPicture();
  return { path: resolve(path), contentType };
}

/** The file is whole as soon as it has its name. */
async function copyOver(source: string, target: string): Promise<void> {
  const arrival = temporaryPath(dirname(target));
  try {
    await copyFile(source, arrival);
    await renameWhenFree(arrival, target);
  } finally {
    removeWhenFree(arrival);
  }
}

function isFile(path: string): boolean {
  return existsSync(path) && statSync(path).isFile();
}

/** Some systems take names that differ only in their letter case for one. */
function toKey(path: string): string {
  return basename(path).toLowerCase();
}
