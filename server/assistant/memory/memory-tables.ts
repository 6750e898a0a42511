import type { Database } from "better-sqlite3";
import { addVector, createVectorTable, describeVectorTable, type VectorTable } from "../../db/vector-extension.ts";

export const MEMORY_VECTORS: VectorTable = { table: "memories_vec", key: "memory_id" };

/** How wide the vectors of memories are; others can't be kept. */
const VECTOR_WIDTH = 768;

/** What the first form of the table lacks, in the order in which it was added. */
const LATER_COLUMNS = [
  "contradicts_id TEXT",
  "state TEXT DEFAULT 'active'",
  "observationCount INTEGER DEFAULT 1",
  "sessionCount INTEGER DEFAULT 1",
  "lastSeenSession TEXT",
  "isExplicit INTEGER DEFAULT 0",
  "pinned INTEGER DEFAULT 0",
];

/** Makes the tables of the assistant's memory where they are missing. Without its indexes it still remembers. */
export function createMemoryTables(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS agent_memories (
      id             TEXT PRIMARY KEY DEFAULT (lower(hex(randomblob(16)))),
      type           TEXT NOT NULL,
      scope          TEXT DEFAULT 'global',
      content        TEXT NOT NULL,
      contentRaw     TEXT,
      importance     REAL DEFAULT 0.5,
      accessCount    INTEGER DEFAULT 0,
      createdAt      TEXT DEFAULT (datetime('now')),
      lastAccessedAt TEXT DEFAULT (datetime('now')),
      sourceEventId  TEXT,
      expiresAt      TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_mem_type ON agent_memories(type, importance DESC);
    CREATE INDEX IF NOT EXISTS idx_mem_scope ON agent_memories(scope, lastAccessedAt DESC);
    CREATE INDEX IF NOT EXISTS idx_mem_exp ON agent_memories(expiresAt) WHERE expiresAt IS NOT NULL;

    CREATE TABLE IF NOT EXISTS user_structured_profiles (
      userId        TEXT DEFAULT 'default',
      contextScope  TEXT NOT NULL,
      preferenceKey TEXT NOT NULL,
      preferenceVal TEXT NOT NULL,
      hitCount      INTEGER DEFAULT 1,
      lastUpdatedAt TEXT DEFAULT (datetime('now')),
      PRIMARY KEY (userId, contextScope, preferenceKey)
    );
  `);
  for (const column of LATER_COLUMNS) tryExec(db, `ALTER TABLE agent_memories ADD COLUMN ${column}`);
  tryExec(
    db,
    `CREATE VIRTUAL TABLE IF NOT EXISTS memories_fts USING fts5(memory_id UNINDEXED, content, tokenize = 'trigram')`,
  );
  try {
    createVectorTable(db, MEMORY_VECTORS, VECTOR_WIDTH);
    renewVectorTable(db);
  } catch {
    // This SQLite lacks the extension. What is there waits for it.
  }
}

/** The vectors are nowhere else: either the new table takes over all of them, or the old one stays. */
function renewVectorTable(db: Database): void {
  if (!describeVectorTable(db, MEMORY_VECTORS).isOutdated) return;
  db.transaction(() => {
    const vectors = db
      .prepare<[], { memory_id: string; embedding: Buffer }>("SELECT memory_id, embedding FROM memories_vec")
      .all();
    db.exec("DROP TABLE memories_vec");
    createVectorTable(db, MEMORY_VECTORS, VECTOR_WIDTH);
    for (const { memory_id, embedding } of vectors) addVector(db, MEMORY_VECTORS, memory_id, embedding);
  }).immediate();
}

function tryExec(db: Database, sql: string): void {
  try {
    db.exec(sql);
  } catch {
    // The column is there already, or this SQLite lacks what the index needs.
  }
}
