import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import { HAS_COPIES } from "../db/asset-record.ts";
import {
  addLocalImportCatalogRecord,
  addNeighbourRecord,
  type CatalogRow,
  createLocalImportCatalog,
  type ImportCatalog,
} from "./import-dedup-policy.ts";

const ROWS_PER_TURN = 1000;

/**
 * What the library holds, for telling what an import would double. Assets that the given runs have made belong to the same
 * import. Others get their turn while a large library is read.
 */
export async function readLibraryCatalog(
  db: Database,
  { sameImport, storageMode }: { sameImport: readonly string[]; storageMode: string },
): Promise<ImportCatalog> {
  const neighbours = new Set(sameImport.length > 0 ? listImportedAssets(db, sameImport) : []);
  const nextRows = db.prepare<[number, string, number], CatalogRow & { rowid: number }>(`
    SELECT rowid, id, name, fileHash, sourceHash, files, folder, storageMode FROM models
    WHERE rowid > ? AND deleted = 0 AND (${HAS_COPIES} OR ? = 'index')
    ORDER BY rowid
    LIMIT ?
  `);
  const catalog = createLocalImportCatalog();
  for (let lastRow = 0; ; ) {
    const rows = nextRows.all(lastRow, storageMode, ROWS_PER_TURN);
    for (const row of rows) {
      const addRecord = neighbours.has(row.id!) ? addNeighbourRecord : addLocalImportCatalogRecord;
      addRecord(catalog, row);
    }
    if (rows.length < ROWS_PER_TURN) return catalog;
    lastRow = rows.at(-1)!.rowid;
    await nextTurn();
  }
}

/** Those of the runs, and of the runs that these have retried. */
function listImportedAssets(db: Database, runIds: readonly string[]): string[] {
  return db
    .prepare<[string], string>(`
      WITH RECURSIVE runs (id) AS (
        SELECT value FROM json_each(?)
        UNION
        SELECT retry_of_run_id FROM import_runs JOIN runs USING (id) WHERE retry_of_run_id IS NOT NULL
      )
      SELECT asset_id FROM import_items JOIN runs ON run_id = runs.id WHERE status = 'imported' AND asset_id IS NOT NULL
    `)
    .pluck()
    .all(JSON.stringify(runIds));
}
