import { readFileSync, statSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { Failure } from "../../../common/failure.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { findOwnFile, isManagedFolder, placeNewFile } from "../../files/asset-files.ts";
import { findByShownPath } from "../../files/encoded-name.ts";
import { whenScannedSync } from "../../files/held-files.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import type { AssetServices } from "../asset-services.ts";
import { changeAssetFiles } from "../unfinished-assets.ts";
import type { NotedFolders } from "../unfinished-notes.ts";
import { writeContent } from "./file-content.ts";
import { storeWithRows } from "./new-file.ts";

type Library = ChangeServices & Pick<AssetServices, "getModelById"> & { db: Database; DIRS: NotedFolders };

const fileGone = () => new Failure(404, "File not found");
const changedMeanwhile = () =>
  new Failure(409, "This file has been changed since it was read. Read it again.", { code: "FILE_CHANGED_MEANWHILE" });

/**
 * Saves an edited text in a file of an asset; null when the asset has no such file of its own. The path is the one that
 * the page shows the file under. Who says what the file held before the edit writes over nothing else.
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
      writeContent(db, latest, edited, stored);
      // Last, right before the file is replaced. Its new text is there already when it was missing, or the answer got lost.
      if (typeof former === "string" && holdsOther(path, [Buffer.from(former), text])) throw changedMeanwhile();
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

/** Whether there is a file with none of the contents. Only one of the right length is read: others can be of any size. */
function holdsOther(path: string, contents: readonly Buffer[]): boolean {
  const file = statSync(path, { throwIfNoEntry: false });
  if (!file) return false;
  return !contents.some(
    (content) => content.length === file.size && whenScannedSync(() => readFileSync(path)).equals(content),
  );
}

/** Null for what has no file of its own: a remote file, or one of the user's that was only indexed. */
function ownRelativePath({ folder }: ThinAssetRecord, { localName, downloaded }: AssetFileEntry): string | null {
  if (!localName) return null;
  if (!folder) return localName;
  return isManagedFolder(folder) || downloaded ? `${folder}/${localName}` : null;
}
