import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { findOwnFile, isManagedFolder, placeNewFile } from "../../files/asset-files.ts";
import { findByShownPath } from "../../files/encoded-name.ts";
import { replaceFile } from "../../files/replace-file.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { type AssetServices, refreshFileFields } from "../asset-services.ts";
import { createEntryMatcher, listFileRows } from "./file-rows.ts";
import { storeWithRows } from "./new-file.ts";
import { fingerprintAfter } from "./primary-file.ts";

type Library = ChangeServices & Pick<AssetServices, "getModelById"> & { db: Database; DIRS: { downloads: string } };

/**
 * Saves an edited text in a file of an asset; null when the asset has no such file of its own. The path is the one that
 * the page shows the file under.
 */
export function saveText(
  library: Library,
  asset: ThinAssetRecord,
  { relPath, content }: { relPath: string; content: string },
  actor?: EventActor,
) {
  const { id } = asset;
  const pathOf = (entry: AssetFileEntry) => ownRelativePath(asset, entry);
  const edited = findByShownPath(asset.files, pathOf, relPath);
  if (!edited) return null;

  const text = Buffer.from(content);
  const size = text.length;
  const { db, DIRS } = library;
  const path = findOwnFile(DIRS, asset, edited) ?? placeNewFile(DIRS, asset, edited.localName!).path;
  const write = (stagedPath: string) => replaceFile(stagedPath, text); // an edit has no other copy, so it reaches the disk
  storeWithRows(db, path, write, ({ fingerprint }) => {
    const files = asset.files.map((entry) => (pathOf(entry) === pathOf(edited) ? { ...entry, size } : entry));
    const fileHash = fingerprintAfter(asset, { localName: edited.localName!, fingerprint });
    db.prepare("UPDATE models SET files = ?, fileHash = ? WHERE id = ?").run(JSON.stringify(files), fileHash, id);
    const row = createEntryMatcher(asset, listFileRows(db, id))(edited);
    if (row) db.prepare("UPDATE model_files SET size = ? WHERE id = ?").run(size, row.id);
    refreshFileFields(db, id);
  });
  recordAssetChange(library, {
    actor,
    id,
    before: asset,
    after: library.getModelById(id),
    sidecarsOf: [id],
    audit: "UPDATE",
    pluginAudit: { operation: "EDIT_FILE", metadata: { relPath, size } },
    event: { type: "model.file_edited", payload: { id, relPath, size } },
  });
  return { success: true, size };
}

/** Null for what has no file of its own: a remote file, or one of the user's that was only indexed. */
function ownRelativePath({ folder }: ThinAssetRecord, { localName, downloaded }: AssetFileEntry): string | null {
  if (!localName) return null;
  if (!folder) return localName;
  return isManagedFolder(folder) || downloaded ? `${folder}/${localName}` : null;
}
