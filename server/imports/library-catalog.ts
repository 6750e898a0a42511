import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import {
  addLocalImportCatalogRecord,
  type CatalogRow,
  createLocalImportCatalog,
  type ImportCatalog,
} from "./import-dedup-policy.ts";

const ROWS_PER_TURN = 1000;

/** What the library holds, for telling what an import would double. Others get their turn while a large one is read. */
export async function readLibraryCatalog(db: Database): Promise<ImportCatalog> {
  const nextRows = db.prepare<[number, number], CatalogRow & { rowid: number }>(`
    SELECT rowid, id, name, fileHash, sourceHash, files, folder, storageMode FROM models
    WHERE rowid > ? AND deleted = 0
    ORDER BY rowid
    LIMIT ?
  `);
  const catalog = createLocalImportCatalog();
  for (let lastRow = 0; ; ) {
    const rows = nextRows.all(lastRow, ROWS_PER_TURN);
    for (const row of rows) addLocalImportCatalogRecord(catalog, row);
    if (rows.length < ROWS_PER_TURN) return catalog;
    lastRow = rows.at(-1)!.rowid;
    await nextTurn();
  }
}
