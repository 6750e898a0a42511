import { lstatSync, readdirSync, readFileSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { recordOrEmpty } from "../../common/exact-record.ts";
import { tryParse } from "../../server/db/asset-record.ts";
import { LONGEST_STEP_MS } from "../../server/files/disk-clock.ts";
import { isIgnorableImportPath } from "../../server/files/import-file-filter.ts";
import { haveSameContent } from "../../server/files/same-content.ts";
import { EXPORT_MANIFEST, EXPORT_MANIFEST_SCHEMA } from "./export-plan.ts";

/** Where each file of an export lies now, by its place below the export's folder. */
export type ExportedContent = readonly (readonly [outputPath: string, path: string])[];

/**
 * Tells which files would go if a new export took the place of a folder; null when it may not. An older export may be
 * replaced. Any other folder of that name can hold the very files that were imported, so it has to be in the new export
 * to the last byte.
 */
export async function listReplacedFiles(folder: string, exported: ExportedContent): Promise<string[] | null> {
  const found = lstatSync(folder, { throwIfNoEntry: false });
  if (!found?.isDirectory()) return null;
  const exportedAt = readExportTime(folder);
  const sources = new Map(exported);
  const replaced: string[] = [];
  for (const name of filesBelow(folder)) {
    const path = join(folder, name);
    const source = sources.get(name);
    const isFromExport =
      exportedAt !== null && (name === EXPORT_MANIFEST || (source && isUntouched(path, found.birthtimeMs, exportedAt)));
    if (isFromExport || (source && lstatSync(path).isFile() && (await haveSameContent(path, source)))) continue;
    if (exportedAt === null) return null;
    replaced.push(name); // the user's own, or worked on since it was exported
  }
  return replaced;
}

/**
 * Gives all files of an export the time that its manifest tells: one with any other time has been worked on since. To ask for a
 * later time isn't enough, since the clock may have been ahead during the export.
 */
export function dateExport(folder: string, names: readonly string[], exportedAt: Date): void {
  try {
    for (const name of [...names, EXPORT_MANIFEST]) utimesSync(join(folder, name), exportedAt, exportedAt);
  } catch {
    // Some network disks keep their own times. The files then have those of their copying, as in exports of earlier releases.
  }
}

/**
 * The time that all files of an export have; null for a folder that is no export. In a copy of the folder, all may have the
 * time of the copying, also what was worked on before: then this is `NaN`, which equals no file's.
 */
function readExportTime(folder: string): number | null {
  const path = join(folder, EXPORT_MANIFEST);
  const manifest = lstatSync(path, { throwIfNoEntry: false });
  if (!manifest?.isFile()) return null;
  const { schema, generatedAt } = recordOrEmpty(tryParse<unknown>(readFileSync(path, "utf8"), null));
  if (schema !== EXPORT_MANIFEST_SCHEMA) return null;
  const isOriginal = Math.abs(manifest.mtimeMs - Date.parse(String(generatedAt))) <= LONGEST_STEP_MS;
  return isOriginal ? manifest.mtimeMs : Number.NaN;
}

/** Earlier releases left each file the time at which it was copied, which lies between those of the folder and the manifest. */
function isUntouched(path: string, folderMadeAt: number, exportedAt: number): boolean {
  const { mtimeMs, ctimeMs } = lstatSync(path);
  if (mtimeMs === exportedAt) return true;
  // A file that is moved here from elsewhere brings its old time along, but not that of its last change of place.
  const changedAt = Math.max(mtimeMs, ctimeMs);
  const isKnown = folderMadeAt > 0; // not every disk keeps it
  return isKnown && folderMadeAt - LONGEST_STEP_MS <= changedAt && changedAt <= exportedAt;
}

/** All that isn't a folder, by its relative name. What an operating system adds by itself is left out. */
function* filesBelow(root: string, folder = ""): Generator<string> {
  for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
    const name = join(folder, entry.name);
    if (isIgnorableImportPath(entry.name)) continue;
    if (entry.isDirectory()) yield* filesBelow(root, name);
    else yield name;
  }
}
