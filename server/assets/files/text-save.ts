import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { findOwnFile, isManagedFolder, placeNewFile } from "../../files/asset-files.ts";
import { fingerprintLocalBuffer } from "../../files/local-file-identity.ts";
import { replaceFile } from "../../files/replace-file.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import type { AssetServices } from "../asset-services.ts";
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
  const isEdited = (entry: AssetFileEntry) => ownRelativePath(asset, entry) === relPath;
  const edited = asset.files.find(isEdited);
  if (!edited) return null;

  const text = Buffer.from(content);
  const size = text.length;
  const { downloads } = library.DIRS;
  const path = findOwnFile({ downloads }, asset, edited) ?? placeNewFile({ downloads }, asset, edited.localName!).path;
  replaceFile(path, text);
  const files = asset.files.map((entry) => (isEdited(entry) ? { ...entry, size } : entry));
  const changed = { localName: edited.localName!, fingerprint: fingerprintLocalBuffer(text) };
  library.db
    .prepare("UPDATE models SET files = ?, fileHash = ?, version = version + 1 WHERE id = ?")
    .run(JSON.stringify(files), fingerprintAfter(asset, changed), id);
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
