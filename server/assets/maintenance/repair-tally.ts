import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import { forEachAsset } from "../library-walk.ts";

export interface RepairTally {
  fixed: number;
  skipped: number;
  total: number;
}

/** Repairs every asset that meets a condition, if it needs that, and counts. One that fails holds up no other. */
export async function repairAssets(
  db: Database,
  condition: string,
  repair: (asset: ModelRow) => boolean | Promise<boolean>,
): Promise<RepairTally> {
  const tally: RepairTally = { fixed: 0, skipped: 0, total: 0 };
  await forEachAsset(db, condition, async (asset) => {
    tally.total++;
    tally[(await isRepaired(asset)) ? "fixed" : "skipped"]++;
  });
  return tally;

  async function isRepaired(asset: ModelRow): Promise<boolean> {
    try {
      return await repair(asset);
    } catch {
      return false;
    }
  }
}
