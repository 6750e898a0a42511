import type { Database } from "better-sqlite3";
import { Failure } from "../../common/failure.ts";

/** Under this key the server keeps which secure values a plug-in has. The plug-in itself can't reach it. */
export const SECURE_STORAGE_INDEX_KEY = "__secure_keys__";
/** Under this key older plug-ins kept the list of their tools. */
export const TOOL_LIST_KEY = "__tools__";
export const PLUGIN_STORAGE_MAX_BYTES = 100 * 1024 * 1024;

interface StoredValue {
  key: string;
  value: string;
}

/** A plug-in's values by their keys. An expired value stays until it is replaced, and only `onlyCurrent` leaves it out. */
export function readStoredValues(db: Database, pluginId: string, { onlyCurrent = false } = {}) {
  const rows = db
    .prepare<[string, string], StoredValue>(`
      SELECT key, value FROM plugin_storage
      WHERE pluginId = ? AND key <> ?
      ${onlyCurrent ? "AND (expiresAt IS NULL OR expiresAt > datetime('now'))" : ""}
    `)
    .all(pluginId, SECURE_STORAGE_INDEX_KEY);
  return Object.fromEntries(rows.map(({ key, value }) => [key, parseStored(value)]));
}

/** One value of a plug-in, undefined when there is none. */
export function readStoredValue(db: Database, pluginId: string, key: string): unknown {
  if (key === SECURE_STORAGE_INDEX_KEY) return undefined;
  const row = db
    .prepare<[string, string], StoredValue>("SELECT key, value FROM plugin_storage WHERE pluginId = ? AND key = ?")
    .get(pluginId, key);
  return row && parseStored(row.value);
}

/** Keeps a value, as long as the plug-in's values don't grow too large by it. */
export function storeValue(
  db: Database,
  pluginId: string,
  key: string,
  value: unknown,
  expiresAt: string | null = null,
): void {
  refuseReservedKey(key);
  const text: string | undefined = JSON.stringify(value);
  if (text === undefined) throw new Failure(400, "The value can't be stored.");
  const otherBytes = db
    .prepare<unknown[], number>(`
      SELECT total(byteSize) - coalesce(
        (SELECT byteSize FROM plugin_storage WHERE pluginId = :pluginId AND key = :key), 0
      )
      FROM plugin_storage
      WHERE pluginId = :pluginId
    `)
    .pluck()
    .get({ pluginId, key })!;
  if (otherBytes + Buffer.byteLength(text) > PLUGIN_STORAGE_MAX_BYTES) {
    throw new Failure(413, "Plugin storage quota exceeded (100 MB)");
  }
  writeRow(db, pluginId, key, text, expiresAt);
}

export function deleteStoredValue(db: Database, pluginId: string, key: string): void {
  refuseReservedKey(key);
  db.prepare("DELETE FROM plugin_storage WHERE pluginId = ? AND key = ?").run(pluginId, key);
}

/** How much each plug-in keeps, the one with the most first. Those that are gone count as long as something is left. */
export function listStorageUse(db: Database): unknown[] {
  return db
    .prepare(`
      SELECT pluginId, count(*) AS items, coalesce(sum(byteSize), 0) AS bytes FROM plugin_storage
      GROUP BY pluginId
      ORDER BY bytes DESC
    `)
    .all();
}

/** Writes whatever is given, without a look at keys and sizes. */
export function writeRow(
  db: Database,
  pluginId: string,
  key: string,
  text: string,
  expiresAt: string | null = null,
): void {
  db.prepare(`
    INSERT INTO plugin_storage (pluginId, key, value, byteSize, expiresAt, updatedAt)
    VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT (pluginId, key) DO UPDATE
    SET value = excluded.value, byteSize = excluded.byteSize, expiresAt = excluded.expiresAt,
        updatedAt = excluded.updatedAt
  `).run(pluginId, key, text, Buffer.byteLength(text), expiresAt, new Date().toISOString());
}

/** Older versions also stored texts as they were. */
export function parseStored(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

function refuseReservedKey(key: string): void {
  if (key === SECURE_STORAGE_INDEX_KEY) throw new Failure(400, "Reserved plugin storage key.");
}
