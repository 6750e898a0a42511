import { lstatSync, readdirSync, readFileSync } from "node:fs";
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
  const begunAt = found.birthtimeMs - LONGEST_STEP_MS;
  const exportedAt = readExportTime(folder);
  const sources = new Map(exported);
  const replaced: string[] = [];
  for (const name of filesBelow(folder)) {
    const path = join(folder, name);
    const source = sources.get(name);
    const isFromExport =
      exportedAt !== null && (name === EXPORT_MANIFEST || (source && isUntouched(path, begunAt, exportedAt)));
    if (isFromExport || (source && lstatSync(path).isFile() && (await haveSameContent(path, source)))) continue;
    if (exportedAt === null) return null;
    replaced.push(name); // the user's own, or worked on since it was exported
  }
  return replaced;
}

/**
 * When the folder was exported: its manifest is written last. A copy of the folder has a later one, which would hide what
 * was worked on before that. Null for a folder that is no export.
 */
function readExportTime(folder: string): number | null {
  const path = join(folder, EXPORT_MANIFEST);
  const manifest = lstatSync(path, { throwIfNoEntry: false });
  if (!manifest?.isFile()) return null;
  const { schema, generatedAt } = recordOrEmpty(tryParse<unknown>(readFileSync(path, "utf8"), null));
  return schema === EXPORT_MANIFEST_SCHEMA ? Math.min(manifest.mtimeMs, Date.parse(String(generatedAt))) : null;
}

/**
 * Whether a file is as the export has left it. One that is moved here from elsewhere brings its old time along, but not that
 * of its last change of place. Where the clock was ahead during the export, what was worked on since seems older than that.
 */
function isUntouched(path: string, begunAt: number, exportedAt: number): boolean {
  const { mtimeMs, ctimeMs } = lstatSync(path);
  const changedAt = Math.max(mtimeMs, ctimeMs);
  return begunAt <= changedAt && changedAt <= exportedAt && exportedAt <= Date.now(); // never when a time can't be read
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
