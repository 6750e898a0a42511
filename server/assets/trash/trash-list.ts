import type { Database } from "better-sqlite3";
import { type ModelRow, rowToModel, type ThinAssetRecord } from "../../db/asset-record.ts";

/** The assets in the trash, the latest first. */
export function listTrash(db: Database): ThinAssetRecord[] {
  const rows = db.prepare<[], ModelRow>("SELECT * FROM models WHERE deleted = 1 ORDER BY deletedAt DESC").all();
  return rows.map(toAsset);
}

/** Without its saved versions, which may list hundreds of thousands of files. Null for an asset that is live or gone. */
export function findTrashed(db: Database, id: string): ThinAssetRecord | null {
  const row = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ? AND deleted = 1").get(id);
  return row ? toAsset({ ...row, versions: null }) : null;
}

const toAsset = (row: ModelRow) => rowToModel(row, { thin: true });
