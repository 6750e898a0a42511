import { readFileSync } from "node:fs";
import type { Database } from "better-sqlite3";
import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { dropCopiedVersion } from "../../db/copied-versions.ts";
import type { WriteMetadata } from "../../db/metadata-sidecar.ts";
import { isNewer, isOutdated } from "../../db/sidecar-restore.ts";
import { metadataPath } from "../../files/owned-path-operations.ts";
import { forEachAsset } from "../library-walk.ts";

interface Library {
  db: Database;
  DIRS: { metadata: string };
  writeMetadata: WriteMetadata;
}

/**
 * Writes the sidecars anew that are missing, damaged or older than their assets, as after a kill or a full disk. Newer
 * ones stay: the library may be an old backup, and they are all that is left of later changes.
 */
export async function renewSidecars({ db, DIRS, writeMetadata }: Library, signal?: AbortSignal): Promise<void> {
  try {
    await forEachAsset(db, "TRUE", renewIfOutdated, signal);
  } catch (error) {
    if (!signal?.aborted) console.warn("[meta] Old sidecars could not be renewed:", (error as Error).message);
  }

  function renewIfOutdated(asset: ModelRow): void {
    const sidecar = readSidecar(asset.id);
    if (isNewer(db, sidecar, asset)) return;
    dropCopiedVersion(db, asset.id);
    if (isOutdated(sidecar, asset)) writeMetadata(asset);
  }

  /** Empty when it can't be read. */
  function readSidecar(id: string): UnknownRecord {
    try {
      return recordOrEmpty(JSON.parse(readFileSync(metadataPath(DIRS, id), "utf8")));
    } catch {
      return {};
    }
  }
}
