import { relative } from "node:path";
import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import type { ModelFileRow } from "../../db/mirror-rows.ts";
import {
  type AssetPlace,
  createRowFinder,
  findFileOfRow,
  findOwnFile,
  localNameInEntry,
} from "../../files/asset-files.ts";
import { listFileRows } from "../files/file-rows.ts";
import { managedEntries } from "./managed-entries.ts";

/**
 * Points the file rows of an asset to where its files are now, else a new version or a deletion of one would no longer
 * reach the asset's list. Older versions aren't listed there: they are looked for beside the other files.
 */
export function moveFileRows(
  { db, DIRS }: { db: Database; DIRS: { downloads: string } },
  before: ModelRow,
  after: AssetPlace & { paths: readonly string[] },
): void {
  const rows = listFileRows(db, before.id);
  const findRow = createRowFinder(before, rows);
  const listed = new Map(managedEntries(before).map((entry, index) => [findRow(entry)?.id, after.paths[index]]));
  const writePlace = db.prepare("UPDATE model_files SET localName = ? WHERE id = ?");
  for (const row of rows) {
    const path = listed.get(row.id) ?? findMovedVersion(row);
    if (path) writePlace.run(relative(DIRS.downloads, path), row.id);
  }

  function findMovedVersion(row: ModelFileRow): string | null {
    if (!row.localName || findFileOfRow(DIRS, before, row)) return null;
    return findOwnFile(DIRS, after, { localName: localNameInEntry(before, row.localName), downloaded: true });
  }
}
