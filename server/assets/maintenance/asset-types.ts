import type { Database } from "better-sqlite3";
import { type AssetType, extToType } from "../../../common/asset-types.ts";
import { type AssetFileEntry, parseArr } from "../../db/asset-record.ts";
import { type RepairTally, repairAssets } from "./repair-tally.ts";

/** Of several files, the one whose type stands first here names the asset's type. */
const TYPE_PRIORITY: readonly AssetType[] = [
  "3d_model",
  "video",
  "audio",
  "document",
  "spreadsheet",
  "image",
  "archive",
];

/** Gives assets that count as 3D models, as all once did, the type that their files have. */
export async function repairAssetTypes(db: Database): Promise<RepairTally> {
  const writeType = db.prepare("UPDATE models SET assetType = ? WHERE id = ?");
  const condition = "deleted = 0 AND COALESCE(assetType, '') IN ('', '3d_model')";
  const tally = await repairAssets(db, condition, ({ id, files, assetType }) => {
    const entries = parseArr<AssetFileEntry>(files);
    const type = typeOfFiles(entries);
    const isWrong = entries.length > 0 && type !== assetType;
    if (isWrong) writeType.run(type, id);
    return isWrong;
  });
  rebuildTextIndex(db);
  return tally;
}

function typeOfFiles(entries: readonly AssetFileEntry[]): AssetType {
  const types = new Set(entries.map((entry) => extToType(nameOf(entry))));
  return TYPE_PRIORITY.find((type) => types.has(type)) ?? "other";
}

function nameOf({ localName, name, archivePath }: AssetFileEntry): string | undefined {
  return localName || name || archivePath?.split("::")[1];
}

function rebuildTextIndex(db: Database): void {
  try {
    db.exec("INSERT INTO models_fts (models_fts) VALUES ('rebuild')");
  } catch {
    // The index is kept current anyway.
  }
}
