import { existsSync } from "node:fs";
import type { ModelRow } from "../../db/asset-record.ts";
import type { PreviewServices } from "../asset-pipeline.ts";
import { forEachAsset } from "../library-walk.ts";
import { findMainPath } from "../main-file.ts";

const WAITS_FOR_COVER = "deleted = 0 AND preview_status = 'pending' AND COALESCE(cover, '') = ''";

/**
 * Makes the covers that assets still wait for: nobody else does when the program has ended meanwhile, or when the
 * catalogue was rebuilt. One after the other, so that those of new assets come in between.
 */
export async function makeWaitingCovers(library: PreviewServices, signal?: AbortSignal): Promise<void> {
  const { db, DIRS, emitEvent, schedulePreview } = library;
  try {
    await forEachAsset(db, WAITS_FOR_COVER, makeCover, signal);
  } catch (error) {
    // The next start goes on where this one was stopped.
    if (db.open && !signal?.aborted)
      console.warn("[covers] Waiting covers could not be made:", (error as Error).message);
  }

  async function makeCover(asset: ModelRow): Promise<void> {
    const filePath = findMainPath(library, asset);
    if (filePath && existsSync(filePath)) await schedulePreview({ db, DIRS, modelId: asset.id, filePath, emitEvent });
  }
}
