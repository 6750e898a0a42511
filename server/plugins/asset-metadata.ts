import type { Database } from "better-sqlite3";
import { Failure } from "../../common/failure.ts";
import { tryParse } from "../db/asset-record.ts";

/** Where a plug-in keeps one thing that it knows of an asset. */
interface MetadataPlace {
  pluginId: string;
  assetId: string;
  namespace: string;
  key: string;
}

interface MetadataRow {
  key: string;
  value_json: string;
  created_at: number;
  updated_at: number;
}

const MAX_VALUE_BYTES = 256 * 1024;
const IS_PLACE = "plugin_id = :pluginId AND asset_id = :assetId AND namespace = :namespace";

/** Everything that a plug-in knows of an asset, in one namespace. */
export function listAssetMetadata(db: Database, place: Omit<MetadataPlace, "key">) {
  return db
    .prepare<unknown[], MetadataRow>(`SELECT * FROM plugin_asset_metadata WHERE ${IS_PLACE} ORDER BY key`)
    .all(place)
    .map(toEntry);
}

export function readAssetMetadata(db: Database, place: MetadataPlace) {
  const row = db
    .prepare<unknown[], MetadataRow>(`SELECT * FROM plugin_asset_metadata WHERE ${IS_PLACE} AND key = :key`)
    .get(place);
  return row && toEntry(row);
}

/** Answers when the value was written. */
export function writeAssetMetadata(db: Database, place: MetadataPlace, value: unknown): number {
  const text: string | undefined = JSON.stringify(value);
  if (text === undefined) throw new Failure(403, "Metadata value is required.");
  if (Buffer.byteLength(text) > MAX_VALUE_BYTES) throw new Failure(413, "Metadata value exceeds 256 KiB.");
  const now = Date.now();
  db.prepare(`
    INSERT INTO plugin_asset_metadata (plugin_id, asset_id, namespace, key, value_json, created_at, updated_at)
    VALUES (:pluginId, :assetId, :namespace, :key, :text, :now, :now)
    ON CONFLICT (plugin_id, asset_id, namespace, key) DO UPDATE SET value_json = :text, updated_at = :now
  `).run({ ...place, text, now });
  return now;
}

export function deleteAssetMetadata(db: Database, place: MetadataPlace): void {
  db.prepare(`DELETE FROM plugin_asset_metadata WHERE ${IS_PLACE} AND key = :key`).run(place);
}

function toEntry({ key, value_json, created_at, updated_at }: MetadataRow) {
  return { key, value: tryParse<unknown>(value_json, null), createdAt: created_at, updatedAt: updated_at };
}
