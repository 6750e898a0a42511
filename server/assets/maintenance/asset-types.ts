import type { Database } from "better-sqlite3";
import { entryNameOf } from "../../../common/archive-address.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { extToType } from "../../../common/asset-types.ts";
import { parseArr } from "../../db/asset-record.ts";
import { askLibrary } from "../library-questions.ts";
import { leadingType } from "../types/leading-type.ts";
import { type RepairTally, repairAssets } from "./repair-tally.ts";

/** Gives assets that count as 3D models, as all once did, the type that their files have. */
export async function repairAssetTypes(db: Database): Promise<RepairTally> {
  const writeType = db.prepare("UPDATE models SET assetType = ? WHERE id = ?");
  const condition = "deleted = 0 AND COALESCE(assetType, '') IN ('', '3d_model')";
  const tally = await repairAssets(db, condition, ({ id, files, assetType }) => {
    const entries = parseArr<AssetFileEntry>(files);
    const type = leadingType(entries.map((entry) => extToType(nameOf(entry))));
    const isWrong = entries.length > 0 && type !== assetType;
    if (isWrong) writeType.run(type, id);
    return isWrong;
  });
  await repairTextIndex(db);
  return tally;
}

function nameOf({ localName, name, archivePath }: AssetFileEntry): string | undefined {
  return localName || name || entryNameOf(archivePath);
}

async function repairTextIndex(db: Database): Promise<void> {
  try {
    if (!(await askLibrary(db, "isTextIndexSound"))) db.exec("INSERT INTO models_fts (models_fts) VALUES ('rebuild')");
  } catch {
    // The index is kept current anyway.
  }
}
