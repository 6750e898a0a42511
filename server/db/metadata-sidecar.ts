import type { Database } from "better-sqlite3";
import { metadataPath } from "../files/owned-path-operations.ts";
import { replaceFile } from "../files/replace-file.ts";
import { type AssetRecord, IS_KEPT, type ModelRow, rowToModel } from "./asset-record.ts";
import { dropCopiedVersion } from "./copied-versions.ts";
import { FILE_COLUMNS, type ModelFileRow } from "./mirror-rows.ts";
import { prepared } from "./prepared.ts";

/** What the sidecar of an asset holds: its record and its rows in the tables around `models`. */
export interface MetadataSidecar extends AssetRecord {
  indexSnapshot: {
    version: 1;
    files: ModelFileRow[];
    collections: { collectionId: string; addedAt: string | null }[];
  };
}

export type WriteMetadata = (model: { id: string }) => void;

/** So many sidecars are made up for with each change: nobody shall wait for thousands. */
const MADE_UP_AT_ONCE = 10;

/** Keeps a readable copy of every asset beside the database, from which a lost library can be rebuilt. */
export function createSidecarWriter(db: Database, dirs: { metadata: string }): WriteMetadata {
  /** Assets whose sidecars are behind, after a full disk for instance. */
  const missed = new Set<string>();
  return function writeMetadata({ id }) {
    if (!write(id)) return;
    for (const late of [...missed].slice(0, MADE_UP_AT_ONCE)) if (!write(late)) return;
  };

  function write(id: string): boolean {
    missed.delete(id);
    try {
      const path = metadataPath(dirs, id);
      const content = JSON.stringify(captureIndexMetadata(db, { id }), null, 2);
      replaceFile(path, content, { durable: false }); // never makes the folder: its disk may have gone
      dropCopiedVersion(db, id);
      return true;
    } catch (error) {
      // The change itself stands in the database, so its request goes on.
      const { code, errno } = error as NodeJS.ErrnoException;
      console.warn("[meta]", code || "METADATA_WRITE_FAILED");
      if (errno !== undefined) missed.add(id); // the disk's fault, which may pass
      return false;
    }
  }
}

export function captureIndexMetadata(db: Database, { id }: { id: string }): MetadataSidecar {
  // The sidecar of an asset that is being purged goes before its row, and mustn't come back.
  const row = prepared<[string], ModelRow>(db, `SELECT * FROM models WHERE id = ? AND ${IS_KEPT}`).get(id);
  if (!row) throw Object.assign(new Error("SIDECAR_MODEL_MISSING"), { code: "SIDECAR_MODEL_MISSING" });
  const files = prepared<[string], ModelFileRow>(
    db,
    `
    SELECT ${FILE_COLUMNS.join(", ")}
    FROM model_files
    WHERE modelId = ?
    ORDER BY rowid
  `,
  );
  const collections = prepared<[string], { collectionId: string; addedAt: string | null }>(
    db,
    `
    SELECT collectionId, addedAt
    FROM model_collections
    WHERE modelId = ?
    ORDER BY collectionId
  `,
  );
  return { ...rowToModel(row), indexSnapshot: { version: 1, files: files.all(id), collections: collections.all(id) } };
}
