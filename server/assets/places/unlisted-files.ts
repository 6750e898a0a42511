import { readdirSync, type Stats, statSync } from "node:fs";
import { join } from "node:path";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";

/** Hidden files, and covers, which come and go by themselves. */
const NO_WORK = /^(\.|cover\.\w+$)/i;

/**
 * Whether there is a file in an asset's folder, beside those that are known, that has come since a time. Whoever opens a
 * file in another program finds that folder in its dialogs, and saves other projects there, too. Nobody else has them.
 */
export function holdsWorkSince(folder: string, known: ReadonlySet<string>, time: number): boolean {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.some(({ parentPath, name }) => {
    const path = join(parentPath, name);
    if (NO_WORK.test(name) || isIgnorableImportPath(name) || known.has(path)) return false;
    const found = statSync(path, { throwIfNoEntry: false });
    return found !== undefined && !(arrivalOf(found) <= time); // without a time it may be anybody's
  });
}

/** A file that was copied there bears the time at which it was last written elsewhere. */
function arrivalOf({ mtimeMs, ctimeMs, birthtimeMs }: Stats): number {
  return Math.max(mtimeMs, ctimeMs, birthtimeMs);
}
