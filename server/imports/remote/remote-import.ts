/*
 * Makes a new asset from a model's page on another site, with its pictures and files. Requests for
 * the same page address take turns, and if the library already has that page, the answer names the
 * existing asset and nothing is downloaded. Otherwise `storeFetchedAsset` gets the asset's details
 * and the `fetchContent` callback, which fills a folder and answers what lies in it. The callback
 * shares `files` and `errors` with the function around it, so the answer and the failure log can
 * both count what arrived. A missing picture is passed over, while a failed file ends the import
 * unless `mayFail` excuses it.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { join, parse } from "node:path";
import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { oneAtATimeByKey } from "../../../common/one-at-a-time.ts";
import { freeNameWithUnderscore } from "../../files/free-name.ts";
import { removeWhenFree } from "../../files/held-files.ts";
import { type FetchedContent, type FetchedLibrary, storeFetchedAsset } from "./fetched-asset.ts";
import { findRelatedCollection } from "./related-collection.ts";
import type { RemoteFileRequest, RemoteImportRequest } from "./remote-asset-request.ts";
import { MAKERWORLD_PLUGIN, type RemoteAnswer, type RemoteCall } from "./remote-call.ts";
import { type DownloadLibrary, describeRemoteFile, downloadPicture, downloadRemoteFile } from "./remote-download.ts";
import { availableRemoteFilename, pictureExtension, safeRemoteFilename } from "./remote-names.ts";

type Library = FetchedLibrary & DownloadLibrary;
type FileError = { id: string | null; code: "REMOTE_DOWNLOAD_FAILED" };

const MAX_FOLDER_LENGTH = 140;
const MAX_FOLDER_PART_LENGTH = 48;

/** A second request for the same page waits for the first, and finds its asset. */
const inTurn = oneAtATimeByKey();

/** Makes a new asset of a model on another site, unless the library has one of the same page. */
export function importRemoteAsset(
  library: Library,
  request: RemoteImportRequest,
  call: RemoteCall,
): Promise<RemoteAnswer> {
  // The lookup has to stay inside the turn: made before it, two requests for one page could both
  // find nothing and both import.
  return inTurn(request.sourceUrl, async () => {
    const existingId = findBySourceUrl(library.db, request.sourceUrl);
    if (!existingId) return importNew(library, request, call);
    return {
      status: 200,
      body: { success: true, duplicate: true, existingId, model: library.getModelById(existingId) },
      outcome: { status: "reused", existingId, files: request.files.length },
    };
  });
}

async function importNew(library: Library, request: RemoteImportRequest, call: RemoteCall): Promise<RemoteAnswer> {
  const { actor } = call;
  const { name, sourceUrl, modelId, tags } = request;
  const source = request.source || actor.id;
  const startedAt = Date.now();
  // Chosen before anything is stored, because the folder name uses it when the site gives no model
  // id.
  const id = randomUUID();
  const files: AssetFileEntry[] = [];
  const errors: FileError[] = [];
  try {
    const model = await storeFetchedAsset(
      library,
      {
        id,
        name,
        folder: freeNameWithUnderscore(nameFolder(actor.id, modelId ?? id, name), (folder) =>
          isLeftBehind(library, folder),
        ),
        source,
        sourceUrl,
        modelId,
        tags,
        collectionId: findRelatedCollection(library.db, [name, ...tags]),
      },
      fetchContent,
      { actor, createdBy: actor.id },
    );
    // `success` is false when excused files failed, yet the asset exists and the status stays 201.
    return {
      status: 201,
      body: { success: errors.length === 0, model, filesCount: files.length, errors },
      outcome: { status: "imported", assetId: id, files: files.length },
    };
  } catch (failure) {
    const error = (failure as Error).message || "Remote asset import failed.";
    library.recordPluginAssetWrite({
      actor,
      operation: "IMPORT_REMOTE",
      status: "failed",
      error,
      metadata: { source, sourceUrl, modelId, downloaded: files.length },
      startedAt,
    });
    return { status: 502, body: { error }, outcome: { status: "failed", code: "REMOTE_IMPORT_FAILED" } };
  }

  async function fetchContent(folder: string): Promise<FetchedContent> {
    const cover = request.coverUrl ? await fetchPicture("cover", request.coverUrl) : null;
    const images: string[] = [];
    // The number is the place in the request, so a missing picture leaves a gap: `image_0` may be
    // followed by `image_2`.
    for (const [index, url] of request.imageUrls.entries()) {
      const image = await fetchPicture(`image_${index}`, url);
      if (image) images.push(image);
    }
    // Pictures are fetched first and their names reserved. With `cover.jpg` there, a file called
    // `Cover.JPG` is stored as `Cover-2.JPG`.
    const takenNames = new Set([cover, ...images].map((picture) => picture?.toLowerCase() ?? ""));
    for (const [index, file] of request.files.entries()) {
      call.passCheckPoint();
      const localName = availableRemoteFilename(folder, file.filename, takenNames, `file_${index}.bin`);
      const path = join(folder, localName);
      try {
        const size = await downloadRemoteFile(library, file, path, call.allowedDomains);
        // Listed only after its download has succeeded, so the length of `files` never counts a
        // partial one.
        files.push({ ...describeRemoteFile(file), localName, size, downloaded: true });
      } catch (error) {
        // Any other failure is thrown on and ends the import; an excused one loses its partial
        // file and is reported by id.
        if (!mayFail(file, call)) throw error;
        removeWhenFree(path);
        errors.push({ id: file.id, code: "REMOTE_DOWNLOAD_FAILED" });
      }
    }
    // Reached when all the files were excused failures: an asset of pictures alone isn't made.
    if (files.length === 0) throw new Error("No remote files could be imported.");
    call.passCheckPoint(); // the last file may have taken long
    return { cover, images, files };

    /** Answers the picture's name, or null when there is none to be had. */
    async function fetchPicture(stem: string, url: string): Promise<string | null> {
      // Asked here and not inside `downloadPicture`, which swallows errors and would take a cancel
      // for a missing picture.
      call.passCheckPoint();
      const picture = stem + pictureExtension(url);
      return (await downloadPicture(library, url, join(folder, picture), call.allowedDomains)) ? picture : null;
    }
  }
}

/**
 * Assets in the trash don't count, so their page can be requested again. The plus before `deleted`
 * keeps SQLite from using an index for that condition, which leaves the search to the address.
 */
function findBySourceUrl(db: Database, sourceUrl: string): string | undefined {
  return db
    .prepare<[string], string>("SELECT id FROM models WHERE sourceUrl = ? AND +deleted = 0 LIMIT 1")
    .pluck()
    .get(sourceUrl);
}

/**
 * Whether there is a folder that only holds what other programs have saved there. One whose asset lies in the trash keeps
 * the model out: that asset can be restored.
 */
function isLeftBehind({ db, DIRS }: Library, folder: string): boolean {
  // The query ignores `deleted`, so a folder with a trashed asset isn't reported as left behind.
  return existsSync(join(DIRS.downloads, folder)) && !db.prepare("SELECT 1 FROM models WHERE folder = ?").get(folder);
}

/** Other print profiles of the design may well be there. */
function mayFail({ kind }: RemoteFileRequest, { actor }: RemoteCall): boolean {
  return actor.id === MAKERWORLD_PLUGIN && kind === "print_profile";
}

/**
 * Plug-in "makerworld", id "4711" and title "Dragon" give `makerworld_4711_Dragon`. What looks
 * like an extension is dropped from the id and the title: "Dragon v1.5" becomes `Dragon_v1`. Two
 * full parts and the underscores take 98 characters, so a plug-in id of over 42 can make the final
 * cut shorten the title.
 */
function nameFolder(pluginId: string, externalId: string, title: string): string {
  const shortStem = (text: string, fallback: string) =>
    parse(safeRemoteFilename(text, fallback)).name.slice(0, MAX_FOLDER_PART_LENGTH);
  const parts = [safeRemoteFilename(pluginId, "plugin"), shortStem(externalId, "asset"), shortStem(title, "asset")];
  return parts.join("_").slice(0, MAX_FOLDER_LENGTH);
}
