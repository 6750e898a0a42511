import { join, sep } from "node:path";
import type { Database } from "better-sqlite3";
import { isManagedFolder, placesOfEntry } from "../../files/asset-files.ts";
import { spellingsOf } from "../../files/name-spelling.ts";

const PLAIN_NAME = String.raw`replace(localName, '\', '/')`; // a library may have come from Windows
const IS_HIDDEN = `instr('/' || ${PLAIN_NAME}, '/.') > 0`;

/** Whether a path in the downloads folder is hidden: by the file's own name or by that of a folder around it. */
export function isHidden(path: string): boolean {
  return /(^|[\\/])\./.test(path);
}

/**
 * Tells which hidden files of the downloads folder are an asset's, by their paths there. The others are notes of the
 * library itself, or were hidden by somebody else.
 */
export function createHiddenFileFinder(db: Database): (path: string) => boolean {
  try {
    db.exec(`CREATE INDEX IF NOT EXISTS idx_mf_hidden ON model_files(${PLAIN_NAME}) WHERE ${IS_HIDDEN}`);
  } catch (error) {
    // The disk may be full: without it the search only takes longer.
    console.warn("[DB] Hidden files have no index yet:", (error as Error).message);
  }
  const findRows = db.prepare<[string], { folder: string | null; localName: string }>(`
    SELECT folder, localName FROM model_files JOIN models ON models.id = model_files.modelId
    WHERE ${PLAIN_NAME} IN (SELECT value FROM json_each(?)) AND ${IS_HIDDEN}
  `);
  return function isListed(path) {
    // Some rows name a file from the asset's own folder on.
    const parts = path.split(/[\\/]/);
    const names = parts.flatMap((_, index) => spellingsOf(parts.slice(index).join("/")));
    return findRows.all(JSON.stringify(names)).some(({ folder, localName }) => {
      const home = isManagedFolder(folder) ? join(folder, sep) : "";
      return path.startsWith(home) && placesOfEntry({ folder }, localName).includes(path);
    });
  };
}
