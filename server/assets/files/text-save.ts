import { existsSync, readFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { Failure } from "../../../common/failure.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { findOwnFile, isManagedFolder, placeNewFile } from "../../files/asset-files.ts";
import { findByShownPath } from "../../files/encoded-name.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import type { AssetServices } from "../asset-services.ts";
import { changeAssetFiles } from "../unfinished-assets.ts";
import type { NotedFolders } from "../unfinished-notes.ts";
import { writeContent } from "./file-content.ts";
import { storeWithRows } from "./new-file.ts";

type Library = ChangeServices & Pick<AssetServices, "getModelById"> & { db: Database; DIRS: NotedFolders };

const fileGone = () => new Failure(404, "File not found");
const changedMeanwhile = () =>
  new Failure(409, "Another program has changed this file. Copy your text, and open the file again.");

/**
 * Saves an edited text in a file of an asset; null when the asset has no such file of its own. The path is the one that
 * the page shows the file under.
 */
export async function saveText(
  library: Library,
  asset: ThinAssetRecord,
  { relPath, content, former }: { relPath: string; content: string; former?: unknown },
  actor?: EventActor,
) {
  const { id } = asset;
  const edited = findByShownPath(asset.files, (entry) => ownRelativePath(asset, entry), relPath);
  if (!edited) return null;

  const text = Buffer.from(content);
  const size = text.length;
  const { db, DIRS } = library;
  const path = findOwnFile(DIRS, asset, edited) ?? placeNewFile(DIRS, asset, edited.localName!).path;
  const write = (stagedPath: string) => writeFile(stagedPath, text);
  const before = await changeAssetFiles(library, id, (writer) =>
    storeWithRows(writer, { path, write }, (stored) => {
      const latest = library.getModelById(id); // it may have changed while the text was written
      if (!latest?.files.some(({ localName }) => localName === edited.localName)) throw fileGone();
      if (typeof former === "string" && existsSync(path) && !readFileSync(path).equals(Buffer.from(former))) {
        throw changedMeanwhile();
      }
      writeContent(db, latest, edited, stored);
      return latest;
    }),
  );
  recordAssetChange(library, {
    actor,
    id,
    before,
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
