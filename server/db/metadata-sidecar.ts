import { mkdirSync } from "node:fs";
import type { Database } from "better-sqlite3";
import { metadataPath } from "../files/owned-path-operations.ts";
import { replaceFile } from "../files/replace-file.ts";
import { type AssetRecord, type ModelRow, rowToModel } from "./asset-record.ts";
import { FILE_COLUMNS, type ModelFileRow } from "./mirror-rows.ts";

/** What the sidecar of an asset holds: its record and its rows in the tables around `models`. */
export interface MetadataSidecar extends AssetRecord {
  indexSnapshot: {
    version: 1;
    files: ModelFileRow[];
    collections: { collectionId: string; addedAt: string | null }[];
  };
}

export type WriteMetadata = (model: { id: string }) => void;

/** Keeps a readable copy of every asset beside the database, from which a lost library can be rebuilt. */
export function createSidecarWriter(db: Database, dirs: { metadata: string }): WriteMetadata {
  return function writeMetadata(model) {
    try {
      const path = metadataPath(dirs, model.id);
      const content = JSON.stringify(captureIndexMetadata(db, model), null, 2);
      mkdirSync(dirs.metadata, { recursive: true });
      replaceFile(path, content, { durable: false });
    } catch (error) {
      // The change itself stands in the database; the next one writes the sidecar afresh.
      console.warn("[meta]", (error as NodeJS.ErrnoException).code || "METADATA_WRITE_FAILED");
    }
  };
}

export function captureIndexMetadata(db: Database, { id }: { id: string }): MetadataSidecar {
  const row = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ?").get(id);
  if (!row) throw Object.assign(new Error("SIDECAR_MODEL_MISSING"), { code: "SIDECAR_MODEL_MISSING" });
  const files = db.prepare<[string], ModelFileRow>(`
    SELECT ${FILE_COLUMNS.join(", ")}
    FROM model_files
    WHERE modelId = ?
    ORDER BY rowid
  `);
  const collections = db.prepare<[string], { collectionId: string; addedAt: string | null }>(`
    SELECT collectionId, addedAt
    FROM model_collections
    WHERE modelId = ?
    ORDER BY collectionId
  `);
  return { ...rowToModel(row), indexSnapshot: { version: 1, files: files.all(id), collections: collections.all(id) } };
}
