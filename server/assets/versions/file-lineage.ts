import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { EmitEvent } from "../../core/event-bus.ts";
import type { ModelFileRow } from "../../db/mirror-rows.ts";
import { makeNoneCurrent } from "./file-versions.ts";

export interface LineageEntry {
  id: string;
  operation: string;
  created_by_run_id: string | null;
  /** Epoch milliseconds, in whole seconds. */
  created_at: number;
}

/** How an asset's files came to be what they are. */
export function readLineage(db: Database, assetId: string): LineageEntry[] {
  return db
    .prepare<[string], LineageEntry>(`
      SELECT
        id,
        COALESCE(NULLIF(versionNote, ''), CASE isCurrentVer WHEN 1 THEN 'create' ELSE 'update' END) AS operation,
        NULLIF(NULLIF(createdBy, ''), 'user') AS created_by_run_id,
        COALESCE(unixepoch(addedAt), unixepoch()) * 1000 AS created_at
      FROM model_files
      WHERE modelId = ? AND (versionOf IS NOT NULL OR isCurrentVer = 1)
      ORDER BY versionNum, addedAt
    `)
    .all(assetId);
}

/** Makes a file's row the current one among the versions of that file; the asset's other files stay as they are. */
export function revertToFile(
  { db, emitEvent }: { db: Database; emitEvent: EmitEvent },
  { id, modelId, versionOf }: ModelFileRow,
  actor?: EventActor,
): void {
  db.transaction(() => {
    makeNoneCurrent(db, modelId, versionOf ?? id);
    db.prepare("UPDATE model_files SET isCurrentVer = 1, versionNote = 'revert' WHERE id = ?").run(id);
  }).immediate();
  emitEvent("model.updated", actor, null, { id: modelId, fields: ["files"], source: "revert" });
}
