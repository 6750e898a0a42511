import { rowToModel } from "../../db/asset-record.ts";
import { takeCoverFromArchive } from "../covers/cover-from-archive.ts";
import type { CoverLibrary } from "../covers/cover-writer.ts";
import { type RepairTally, repairAssets } from "./repair-tally.ts";

/** Gives every asset without a cover the first picture in its archive. */
export function takeCoversFromArchives(library: CoverLibrary): Promise<RepairTally> {
  return repairAssets(library.db, "deleted = 0 AND COALESCE(cover, '') = ''", async (row) => {
    const cover = await takeCoverFromArchive(library, rowToModel(row, { thin: true }));
    return cover !== null;
  });
}
