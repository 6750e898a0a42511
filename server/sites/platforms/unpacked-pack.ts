import { readdirSync } from "node:fs";
import { basename, dirname } from "node:path";
import { openArchive } from "../../files/archive-reader.ts";
import { extractZipSafely, validateZipArchive } from "../../files/archive-safety.ts";
import { createDistinctNames } from "../../files/free-name.ts";
import { removeWhenFree } from "../../files/held-files.ts";

export interface UnpackedFile {
  /** Without the folders that it lies in. */
  name: string;
  /** The path below the folder of the archive. */
  localName: string;
}

/** Unpacks an archive where it lies, and removes it. What is there keeps its name, and no file takes another's place. */
export function unpackPack(packPath: string): UnpackedFile[] {
  const folder = dirname(packPath);
  const nameFile = createDistinctNames();
  for (const name of readdirSync(folder)) nameFile(name);
  const files: UnpackedFile[] = [];
  const entries = validateZipArchive(openArchive(packPath)).entries.map(({ entry, name, directory }) => {
    if (directory) return { ...entry, name };
    const localName = nameFile(name);
    files.push({ name: basename(name), localName });
    return { ...entry, name: localName };
  });
  extractZipSafely({ entries }, folder);
  removeWhenFree(packPath);
  return files;
}
