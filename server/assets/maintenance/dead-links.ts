import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import { forEachAsset } from "../library-walk.ts";
import { hasManagedFiles } from "../sources/managed-entries.ts";

type DeadLink = Pick<ModelRow, "id" | "name" | "code" | "folder">;

/** The assets that lack one of their downloaded files. */
export async function listDeadLinks({ db, DIRS }: { db: Database; DIRS: { downloads: string } }): Promise<DeadLink[]> {
  const dead: DeadLink[] = [];
  await forEachAsset(db, "deleted = 0 AND hasDownloads = 1", async (asset, giveWay) => {
    const { id, name, code, folder } = asset;
    if (!(await hasManagedFiles(DIRS, asset, giveWay))) dead.push({ id, name, code, folder });
  });
  return dead;
}
