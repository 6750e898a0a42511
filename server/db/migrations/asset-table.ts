/*
 * Widens `models` version by version and works out some of the new values from data already
 * stored. Within a step the columns come first, because an index over a missing column fails.
 * Steps also build on one another: deriveHasDownloads needs the column from addUsageColumns, and
 * retypeDocumentsAndImages needs both assetType and the rows that copyFileLists puts into
 * model_files. Statements under tryStep are attempts; a plain exec that fails ends the migration.
 */
import type { Database } from "better-sqlite3";
import { isDownloaded, readList } from "./asset-lists.ts";
import { addColumns, tryStep } from "./schema-steps.ts";

export function addUsageColumns(db: Database): void {
  addColumns(db, "models", {
    assetType: "TEXT DEFAULT '3d_model'",
    version: "INTEGER DEFAULT 1",
    hasDownloads: "INTEGER DEFAULT 0",
    totalSizeBytes: "INTEGER DEFAULT 0",
    lastAccessedAt: "TEXT",
    accessCount: "INTEGER DEFAULT 0",
    thumbnailPath: "TEXT",
    isFavorite: "INTEGER DEFAULT 0",
    colorLabel: "TEXT",
  });
  // Must follow addColumns: four of these indexes cover columns of the base schema, while
  // hasDownloads, isFavorite, colorLabel, assetType and lastAccessedAt may have been added just
  // above.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_m_status ON models(status);
    CREATE INDEX IF NOT EXISTS idx_m_hasDownloads ON models(hasDownloads);
    CREATE INDEX IF NOT EXISTS idx_m_printCount ON models(printCount DESC);
    CREATE INDEX IF NOT EXISTS idx_m_volumeCm3 ON models(volumeCm3 DESC);
    CREATE INDEX IF NOT EXISTS idx_m_fileHash ON models(fileHash);
    CREATE INDEX IF NOT EXISTS idx_m_isFavorite ON models(isFavorite);
    CREATE INDEX IF NOT EXISTS idx_m_colorLabel ON models(colorLabel);
    CREATE INDEX IF NOT EXISTS idx_m_assetType ON models(assetType);
    CREATE INDEX IF NOT EXISTS idx_m_lastAccessed ON models(lastAccessedAt DESC);
  `);
}

/** Notes for each asset whether one of its files is in the library; an unreadable file list changes nothing. */
export function deriveHasDownloads(db: Database): void {
  // The rowid names a row even where id is null, which SQLite permits in a TEXT primary key.
  // Reading all rows before the first update matters too, as better-sqlite3 refuses writes while a
  // query is still being iterated.
  const rows = db
    .prepare<[], { row: number; files: string }>("SELECT rowid AS row, files FROM models WHERE files IS NOT NULL")
    .all();
  const setHasDownloads = db.prepare("UPDATE models SET hasDownloads = ? WHERE rowid = ?");
  for (const { row, files } of rows) {
    const entries = readList(files);
    // An empty list is truthy and so sets 0; only the undefined of an unreadable text skips the
    // row. For example, entries with downloaded 0 and true give 1, while 0 and "yes" give 0.
    if (entries) setHasDownloads.run(entries.some(isDownloaded) ? 1 : 0, row);
  }
}

/** Assets were all 3D models once. Those with a PDF become documents first, then those that hold only pictures images. */
export function retypeDocumentsAndImages(db: Database): void {
  // The second update sees only what the first left as '3d_model'. An asset with a.pdf and a.png
  // becomes a document, and one with b.stl and b.png stays a 3D model. Types outside both lists
  // don't count, so c.txt beside c.png still gives an image.
  db.exec(`
    UPDATE models SET assetType = 'document'
    WHERE assetType = '3d_model'
      AND EXISTS (SELECT 1 FROM model_files WHERE modelId = models.id AND fileType = 'pdf');

    UPDATE models SET assetType = 'image'
    WHERE assetType = '3d_model'
      AND NOT EXISTS (
        SELECT 1 FROM model_files
        WHERE modelId = models.id
          AND fileType IN ('stl', '3mf', 'obj', 'step', 'stp', 'amf', 'ply', 'f3d', 'fcstd', 'gltf', 'glb')
      )
      AND EXISTS (
        SELECT 1 FROM model_files
        WHERE modelId = models.id
          AND fileType IN ('png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'bmp', 'tiff')
      );
  `);
}

export function addVersionSnapshots(db: Database): void {
  addColumns(db, "models", { versions: "TEXT DEFAULT '[]'" });
}

export function addSourceHash(db: Database): void {
  addColumns(db, "models", { sourceHash: "TEXT" });
  // Assets without a hash stay out of the index, yet a search for one given hash can use it, since
  // equality implies not null. The index isn't unique: two assets may share a hash.
  tryStep(db, () =>
    db.exec("CREATE INDEX IF NOT EXISTS idx_m_sourceHash ON models(sourceHash) WHERE sourceHash IS NOT NULL"),
  );
}

export function addPipelineColumns(db: Database): void {
  addColumns(db, "models", {
    properties_json: "TEXT DEFAULT '{}'",
    mime_type: "TEXT",
    inbox_status: "TEXT DEFAULT 'active'",
    analysis_status: "TEXT DEFAULT 'pending'",
    preview_status: "TEXT DEFAULT 'pending'",
  });
  // Rows filled by the default are 'active' and stay out, which keeps the index small. SQLite uses
  // it only for queries that repeat the condition inbox_status != 'active'.
  tryStep(db, () =>
    db.exec("CREATE INDEX IF NOT EXISTS idx_m_inbox_status ON models(inbox_status) WHERE inbox_status != 'active'"),
  );
  tryStep(db, () => db.exec("CREATE INDEX IF NOT EXISTS idx_m_analysis_status ON models(analysis_status)"));
  console.log("[DB] v20: added properties_json, mime_type, inbox_status, analysis_status, preview_status to models");
}

export function addSortOrder(db: Database): void {
  addColumns(db, "models", { sortOrder: "INTEGER DEFAULT 0", lastPrintedAt: "TEXT" });
  tryStep(db, () => db.exec("CREATE INDEX IF NOT EXISTS idx_m_sortOrder ON models(sortOrder ASC)"));
}

export function addSyncState(db: Database): void {
  addColumns(db, "models", { sync_state: "TEXT DEFAULT 'ok'", last_seen_at: "TEXT" });
  tryStep(db, () => db.exec("CREATE INDEX IF NOT EXISTS idx_m_syncState ON models(sync_state)"));
}

export function indexProducts(db: Database): void {
  tryStep(db, () =>
    db.exec("CREATE INDEX IF NOT EXISTS idx_m_productpack ON models(assetType, source) WHERE assetType = 'product'"),
  );
}

export function retypeProductPacks(db: Database): void {
  // A null assetType needs its own test, because NULL != 'product' is not true in SQL. Rows that
  // are products already are left alone, which also spares them the update trigger of the text
  // index.
  tryStep(db, () =>
    db.exec(`
      UPDATE models SET assetType = 'product'
      WHERE source = 'productpack' AND (assetType IS NULL OR assetType != 'product')
    `),
  );
}
