/*
 * Builds the tables that tie assets to tags, collections, one another and plugins, plus a log of
 * scans, and fills the first two from columns of `models`. Each function is one migration step on
 * an open database. The copy steps need their tables, so createTagTable comes before copyTagLists
 * and createMembershipTable before copyPrimaryCollections. Tables and indexes are made only where
 * absent and the copies ignore rows that exist, so a library that already holds some of these
 * objects keeps them.
 */
import type { Database } from "better-sqlite3";
import { readList } from "./asset-lists.ts";
import { addColumns, tryStep } from "./schema-steps.ts";

/**
 * NOCASE on the column also governs the primary key: an asset with the tag "pla" can't get "PLA"
 * as a second one. SQLite folds only ASCII letters this way, so "Ä" and "ä" would still count as
 * two.
 */
export function createTagTable(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS model_tags (
      modelId TEXT NOT NULL REFERENCES models(id) ON DELETE CASCADE,
      tag     TEXT NOT NULL COLLATE NOCASE,
      PRIMARY KEY (modelId, tag)
    );
    CREATE INDEX IF NOT EXISTS idx_tag_name ON model_tags(tag COLLATE NOCASE);
  `);
}

/** Without foreign keys: whoever removes an asset or a collection removes the memberships too. */
export function createMembershipTable(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS model_collections (
      modelId      TEXT NOT NULL,
      collectionId TEXT NOT NULL,
      addedAt      TEXT DEFAULT (datetime('now')),
      PRIMARY KEY (modelId, collectionId)
    );
    CREATE INDEX IF NOT EXISTS idx_mc_col ON model_collections(collectionId);
  `);
}

export function copyTagLists(db: Database): void {
  // Assets marked as deleted get no rows here; their tags stay in the list in `models` alone.
  const assets = db.prepare<[], { id: string; tags: string }>("SELECT id, tags FROM models WHERE deleted = 0").all();
  const insertTag = db.prepare("INSERT OR IGNORE INTO model_tags (modelId, tag) VALUES (?, ?)");
  for (const { id, tags } of assets) {
    for (const entry of readList(tags) ?? []) {
      // A null entry becomes an empty text and is dropped below. " PLA " and "pla" both end as
      // "pla", and OR IGNORE passes over the second. Lowercasing here also covers letters outside
      // ASCII, which NOCASE doesn't fold.
      const tag = String(entry ?? "")
        .trim()
        .toLowerCase();
      if (tag) insertTag.run(id, tag);
    }
  }
}

/**
 * The insert leaves out addedAt, so a membership bears the time of the migration, not that of the
 * asset. An empty collectionId means no collection, just as null does.
 */
export function copyPrimaryCollections(db: Database): void {
  db.exec(`
    INSERT OR IGNORE INTO model_collections (modelId, collectionId)
    SELECT id, collectionId FROM models
    WHERE deleted = 0 AND collectionId IS NOT NULL AND collectionId != ''
  `);
}

/**
 * Edges have a direction: A to B and B to A are two rows, and one pair may be linked once for each
 * relation. The primary key begins with the source, so looking up by target needs an index of its
 * own.
 */
export function createAssetEdges(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS asset_edges (
      source_asset_id TEXT NOT NULL,
      target_asset_id TEXT NOT NULL,
      relation        TEXT NOT NULL,
      confidence      REAL DEFAULT 1.0,
      provenance_json TEXT,
      created_at      TEXT DEFAULT (datetime('now')),
      PRIMARY KEY (source_asset_id, target_asset_id, relation)
    );
    CREATE INDEX IF NOT EXISTS idx_ae_source ON asset_edges(source_asset_id);
    CREATE INDEX IF NOT EXISTS idx_ae_target ON asset_edges(target_asset_id);
  `);
}

/** For libraries whose table is older than its version; two versions run this, because the first once failed unnoticed. */
export function addEdgeTime(version: number): (db: Database) => void {
  return (db) => {
    // The column comes without the default that createAssetEdges gives it, since SQLite can't add
    // a column with a computed default to a table that has rows. Those rows keep null as their
    // time. Where the column exists, nothing is added or logged.
    const added = addColumns(db, "asset_edges", { created_at: "TEXT" });
    if (added.length > 0) console.log(`[DB] v${version}: added created_at to asset_edges`);
    tryStep(db, () => db.exec("CREATE INDEX IF NOT EXISTS idx_ae_relation ON asset_edges(relation)"));
  };
}

export function indexProductLinks(db: Database): void {
  tryStep(db, () =>
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_ae_product_asset ON asset_edges(source_asset_id, relation)
      WHERE relation = 'product_asset'
    `),
  );
}

export function createScanLog(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS sentinel_scans (
      id         TEXT PRIMARY KEY,
      dir        TEXT,
      found      INTEGER,
      reanchored INTEGER,
      scannedAt  TEXT DEFAULT (datetime('now'))
    )
  `);
}

/**
 * No foreign key ties an entry to its asset, so the audit outlasts what it describes. Both times
 * lack a default and must come from the writer.
 */
export function createPluginAssetAudit(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS plugin_asset_audit (
      id            TEXT PRIMARY KEY,
      plugin_id     TEXT NOT NULL,
      operation     TEXT NOT NULL,
      resource      TEXT NOT NULL,
      resource_id   TEXT,
      status        TEXT NOT NULL DEFAULT 'succeeded',
      actor_id      TEXT NOT NULL,
      started_at    INTEGER NOT NULL,
      finished_at   INTEGER NOT NULL,
      before_json   TEXT,
      after_json    TEXT,
      metadata_json TEXT,
      error_message TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_paa_plugin_time ON plugin_asset_audit(plugin_id, finished_at DESC);
    CREATE INDEX IF NOT EXISTS idx_paa_resource ON plugin_asset_audit(resource, resource_id, finished_at DESC);
    CREATE INDEX IF NOT EXISTS idx_paa_status ON plugin_asset_audit(status, finished_at DESC);
  `);
}

/**
 * The four-part key lets two plugins, or two namespaces of one plugin, use the same key on an
 * asset without a clash. Removing an asset doesn't remove these rows by itself.
 */
export function createPluginAssetMetadata(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS plugin_asset_metadata (
      plugin_id  TEXT NOT NULL,
      asset_id   TEXT NOT NULL,
      namespace  TEXT NOT NULL,
      key        TEXT NOT NULL,
      value_json TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (plugin_id, asset_id, namespace, key)
    );
    CREATE INDEX IF NOT EXISTS idx_pam_asset ON plugin_asset_metadata(asset_id, plugin_id, namespace, updated_at DESC);
    CREATE INDEX IF NOT EXISTS idx_pam_plugin ON plugin_asset_metadata(plugin_id, updated_at DESC);
  `);
}
