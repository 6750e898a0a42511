import { existsSync } from "node:fs";
import { join } from "node:path";
import type { ModelRow } from "../../db/asset-record.ts";
import { isMadeHere } from "../../previews/preview-pipeline.ts";
import type { PreviewServices } from "../asset-pipeline.ts";
import { forEachAsset } from "../library-walk.ts";
import { findMainPath } from "../main-file.ts";

const MAY_LACK_COVER = "deleted = 0 AND (preview_status = 'pending' AND COALESCE(cover, '') = '' OR cover <> '')";

/**
 * Makes the covers that assets still wait for: nobody else does when the program has ended meanwhile, or when the
 * catalogue was rebuilt. So it does with those that a power failure has taken back. One after the other, so that those of
 * new assets come in between.
 */
export async function makeWaitingCovers(library: PreviewServices, signal?: AbortSignal): Promise<void> {
  const { db, DIRS, emitEvent, schedulePreview } = library;
  try {
    await forEachAsset(db, MAY_LACK_COVER, makeCover, signal);
  } catch (error) {
    // The next start goes on where this one was stopped.
    if (db.open && !signal?.aborted)
      console.warn("[covers] Waiting covers could not be made:", (error as Error).message);
  }

  async function makeCover(asset: ModelRow): Promise<void> {
    const { id, cover } = asset;
    const isLost = isMadeHere(id, cover) && !existsSync(join(DIRS.covers, cover!));
    if (cover && !isLost) return;
    const filePath = findMainPath(library, asset);
    if (filePath && existsSync(filePath)) await schedulePreview({ db, DIRS, modelId: asset.id, filePath, emitEvent });
  }
}
