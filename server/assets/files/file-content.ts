import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { refreshFileFields } from "../asset-services.ts";
import { createEntryMatcher, listFileRows } from "./file-rows.ts";
import { fingerprintAfter } from "./primary-file.ts";

/** What an asset's rows tell of the content of a file. */
export interface FileContent {
  size: number;
  fingerprint: string | null;
}

/** Has an asset's rows tell of the new content of a file that it lists. */
export function writeContent(
  db: Database,
  asset: ThinAssetRecord,
  { localName }: AssetFileEntry,
  { size, fingerprint }: FileContent,
): void {
  const { id } = asset;
  const files = asset.files.map((entry) => (entry.localName === localName ? { ...entry, size } : entry));
  const fileHash = fingerprintAfter(asset, { localName: localName!, fingerprint });
  db.prepare("UPDATE models SET files = ?, fileHash = ? WHERE id = ?").run(JSON.stringify(files), fileHash, id);
  const row = createEntryMatcher(asset, listFileRows(db, id))({ name: "", localName });
  if (row) db.prepare("UPDATE model_files SET size = ? WHERE id = ?").run(size, row.id);
  refreshFileFields(db, id);
}
