import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { archiveOf } from "../../../common/archive-address.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import type { ManagedFolders } from "../../core/managed-folders.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import type { WriteMetadata } from "../../db/metadata-sidecar.ts";
import { findFileToRead } from "../../files/asset-files.ts";
import { fingerprintLocalFile } from "../../files/local-file-identity.ts";
import { sourcePathHash } from "../../files/source-path-hash.ts";
import type { PreviewServices } from "../asset-pipeline.ts";
import { isPicture, takeCoverFromArchive } from "../covers/cover-from-archive.ts";
import { type CoverLibrary, writeFirstCover } from "../covers/cover-writer.ts";
import { forEachAsset } from "../library-walk.ts";
import { followMovedArchives } from "./archive-paths.ts";
import { queueLostAnalyses } from "./lost-analyses.ts";
import { renewSidecars } from "./outdated-sidecars.ts";
import { makeWaitingCovers } from "./waiting-covers.ts";

type RepairedLibrary = CoverLibrary &
  PreviewServices & { DATA_DIR: string; DIRS: ManagedFolders; writeMetadata: WriteMetadata };

const DELAY_MS = 3000;

/** Repairs the library once, most of it when the server has come to rest after its start. Answers how to stop it. */
export function scheduleLibraryRepairs(library: RepairedLibrary): () => void {
  const stopping = new AbortController();
  // At once: the page that opens now goes on asking for files inside archives at the places that it is told.
  const archivesFollowed = followMovedArchives(library, stopping.signal);
  const timer = setTimeout(async () => {
    await archivesFollowed;
    await renewSidecars(library, stopping.signal);
    await queueLostAnalyses(library, stopping.signal);
    await makeWaitingCovers(library, stopping.signal); // the main file's picture says more than any that an asset holds
    await repairMissingCovers(library, stopping.signal);
    await backfillContentHashes(library, stopping.signal);
  }, DELAY_MS);
  return function stop() {
    clearTimeout(timer);
    stopping.abort();
  };
}

/** Gives assets without a cover a picture that they hold already. */
export async function repairMissingCovers(library: CoverLibrary, signal?: AbortSignal): Promise<void> {
  const condition = "deleted = 0 AND folder <> '' AND COALESCE(cover, '') = ''";
  let count = 0;
  try {
    await forEachAsset(library.db, condition, repair, signal);
  } catch (error) {
    if (!signal?.aborted) console.warn("[封面] 自动生成失败:", (error as Error).message);
  }
  if (count > 0) console.log(`[封面] 已自动生成 ${count} 个封面`);

  async function repair(asset: ModelRow): Promise<void> {
    const files = readEntries(asset);
    if ((await takeLocalPicture(library, asset, files)) || (await takeArchivedPicture(library, asset, files))) count++;
  }
}

/** Gives assets that came from an archive the hashes by which duplicates are found; older releases didn't. */
export async function backfillContentHashes({ db }: CoverLibrary, signal?: AbortSignal): Promise<void> {
  let count = 0;
  try {
    await forEachAsset(db, "deleted = 0 AND (fileHash IS NULL OR sourceHash IS NULL)", fill, signal);
  } catch (error) {
    if (!signal?.aborted) console.warn("[去重] 哈希回填失败:", (error as Error).message);
  }
  if (count > 0) console.log(`[去重] 已回填 ${count} 个模型的内容哈希`);

  async function fill(asset: ModelRow): Promise<void> {
    const archived = readEntries(asset).find((entry) => entry.archivePath);
    const archivePath = archived?.archivePath && archiveOf(archived.archivePath);
    if (!archivePath || !existsSync(archivePath)) return;
    const fileHash = await fingerprintLocalFile(archivePath);
    signal?.throwIfAborted();
    // A hash that can't be computed leaves the stored one. The asset may have got other files in the meantime.
    const { changes } = db
      .prepare(`
        UPDATE models SET fileHash = COALESCE(@fileHash, fileHash), sourceHash = @sourceHash
        WHERE id = @id AND deleted = 0 AND files = @files
      `)
      .run({ id: asset.id, files: asset.files, fileHash, sourceHash: sourcePathHash(archivePath) });
    count += changes;
  }
}

/** A list that can't be read ends the repair: it has to be looked at. */
function readEntries({ files }: ModelRow): AssetFileEntry[] {
  return JSON.parse(files ?? "[]");
}

async function takeLocalPicture(library: CoverLibrary, asset: ModelRow, files: AssetFileEntry[]): Promise<boolean> {
  const entry = files.find(({ localName }) => localName && isPicture(localName));
  const path = entry && findFileToRead(library.DIRS, asset, entry);
  if (!path) return false;
  try {
    return (await writeFirstCover(library, asset.id, await readFile(path))) !== null;
  } catch {
    return false; // its archive may hold another picture
  }
}

async function takeArchivedPicture(library: CoverLibrary, { id }: ModelRow, files: AssetFileEntry[]): Promise<boolean> {
  try {
    return (await takeCoverFromArchive(library, { id, files })) !== null;
  } catch {
    return false; // most assets simply have none
  }
}
