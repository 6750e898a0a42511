import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { findOwnFile } from "../../files/asset-files.ts";
import { forEachAsset } from "../library-walk.ts";

type DeadLink = Pick<ModelRow, "id" | "name" | "code" | "folder">;

/** The assets that lack one of their downloaded files. */
export async function listDeadLinks({ db, DIRS }: { db: Database; DIRS: { downloads: string } }): Promise<DeadLink[]> {
  const dead: DeadLink[] = [];
  await forEachAsset(db, "deleted = 0 AND hasDownloads = 1", (asset) => {
    const files: AssetFileEntry[] = JSON.parse(asset.files ?? "[]");
    const isMissing = (entry: AssetFileEntry) =>
      entry.downloaded && entry.localName && !findOwnFile(DIRS, asset, entry);
    const { id, name, code, folder } = asset;
    if (files.some(isMissing)) dead.push({ id, name, code, folder });
  });
  return dead;
}
