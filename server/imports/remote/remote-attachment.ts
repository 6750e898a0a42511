/*
 * Downloads the files of an attach request one after another to arrival paths, then hands all that
 * came to the asset in one step. A requested file ends up in one of three lists, as reused,
 * fetched or failed, which the nested `store` and `fail` share with the loop. A failed download is
 * noted and the loop goes on, but a cancelled run leaves the loop and ends in `fail`. One fetched
 * file is enough to store the change and answer 200, with the errors listed beside it.
 */
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { listWithoutLaterVersions } from "../../assets/files/file-rows.ts";
import { arrivalPath } from "../../assets/places/storage-disk.ts";
import { removeWhenFree } from "../../files/held-files.ts";
import { type AttachLibrary, attachFetchedFiles, type FetchedFile, isReplaceable } from "./fetched-files.ts";
import type { RemoteAttachRequest, RemoteFileRequest } from "./remote-asset-request.ts";
import { MAKERWORLD_PLUGIN, type RemoteAnswer, type RemoteCall } from "./remote-call.ts";
import { type DownloadLibrary, describeRemoteFile, downloadRemoteFile, refuseWebPage } from "./remote-download.ts";

type Library = AttachLibrary & ChangeServices & DownloadLibrary;

/** Downloads further files into an asset. One that fails doesn't keep the others out. */
export async function attachRemoteFiles(
  library: Library,
  request: RemoteAttachRequest,
  call: RemoteCall,
): Promise<RemoteAnswer> {
  const { actor, passCheckPoint } = call;
  const before = library.getModelById(request.modelId);
  // An asset in the trash is answered like a missing one. This happens before anything is
  // downloaded or logged.
  if (!before || before.deleted) {
    const outcome = { status: "failed", code: "REMOTE_ASSET_NOT_FOUND" } as const;
    return { status: 404, body: { error: "Model not found." }, outcome };
  }
  const { id } = before;
  const startedAt = Date.now();
  const replaceable = listWithoutLaterVersions(library.db, before);
  const fetched: FetchedFile[] = [];
  const reusedFiles: AssetFileEntry[] = [];
  const errors: { name: string; error: string }[] = [];
  try {
    for (const file of request.files) {
      // Stands outside the inner `try`: there, a cancel would be noted as one more failed file and
      // the loop would go on.
      passCheckPoint();
      const known = findPrevious(before.files, file);
      // An entry counts as kept only if it has a stored name and is marked as downloaded; a
      // profile that is merely listed is fetched.
      if (known?.localName && known.downloaded && isKeptProfile(file, call)) {
        reusedFiles.push(known);
        continue;
      }
      const previous = findPrevious(replaceable, file);
      // A request may name a file twice: then each gets a place of its own.
      const isReplaced = previous && isReplaceable(previous) && !fetched.some((one) => one.previous === previous);
      try {
        fetched.push(await fetchFile(library, file, isReplaced ? previous : undefined, call));
      } catch (error) {
        errors.push({ name: file.name, error: (error as Error).message });
      }
    }
    passCheckPoint();
    // The `await` matters: without it, `finally` would remove the arrived files while they are
    // still being stored, and an error from `store` would miss the `catch`.
    if (fetched.length > 0) return await store();
    // With nothing fetched, a reused file still makes this a 200, though `success` is false if
    // others failed. With neither, the first error speaks for the whole request.
    if (reusedFiles.length === 0) return fail(errors[0]?.error || "No remote files could be downloaded.", { errors });
    const body = { success: errors.length === 0, files: [], reusedFiles, errors };
    return { status: 200, body, outcome: { status: "reused", existingId: id, files: 0 } };
  } catch (error) {
    return fail((error as Error).message || "Remote file download failed.");
  } finally {
    for (const { path } of fetched) removeWhenFree(path);
  }

  async function store(): Promise<RemoteAnswer> {
    const now = library.getModelById(id); // an edit made during the download is none of this change
    // `before` is the asset whose entries the downloads were matched with, so it goes along with
    // them; `now` only serves as the starting point of the recorded change.
    const files = await attachFetchedFiles(library, before!, fetched, actor.id);
    recordAssetChange(library, {
      actor,
      id,
      before: now,
      after: library.getModelById(id),
      sidecarsOf: [id],
      audit: "UPDATE",
      pluginAudit: {
        operation: "DOWNLOAD_FILES",
        metadata: { downloaded: files.length, errors: errors.length },
        startedAt,
      },
      event: { type: "model.updated", payload: { id, field: "files", count: files.length } },
    });
    const body = { success: errors.length === 0, files, reusedFiles, errors };
    return { status: 200, body, outcome: { status: "imported", assetId: id, files: files.length } };
  }

  // Logs the failed write and gives the matching answer. It also serves the outer `catch`, so a
  // cancel or an error while storing ends in a 502 as well.
  function fail(error: string, details: object = {}): RemoteAnswer {
    library.recordPluginAssetWrite({
      actor,
      operation: "DOWNLOAD_FILES",
      resourceId: id,
      status: "failed",
      error,
      metadata: { requested: request.files.length, errors: errors.length },
      startedAt,
    });
    return {
      status: 502,
      body: { error, ...details },
      outcome: { status: "failed", code: "REMOTE_DOWNLOAD_FAILED" },
    };
  }
}

/** The entry of the same file, as its source names it. */
function findPrevious(entries: readonly AssetFileEntry[], { id, source }: RemoteFileRequest) {
  // A file without an id matches nothing, so it is downloaded and added as a new one. An entry
  // without a source matches a request whose source is null.
  return id ? entries.find((entry) => entry.mediaId === id && (entry.source || null) === source) : undefined;
}

/** A print profile never changes at its source, and each download counts against the user's account. */
function isKeptProfile({ kind }: RemoteFileRequest, { actor }: RemoteCall): boolean {
  return actor.id === MAKERWORLD_PLUGIN && kind === "print_profile";
}

async function fetchFile(
  library: Library,
  file: RemoteFileRequest,
  previous: AssetFileEntry | undefined,
  { allowedDomains }: RemoteCall,
): Promise<FetchedFile> {
  const path = arrivalPath(library.DIRS.downloads);
  try {
    await downloadRemoteFile(library, file, path, allowedDomains);
    // When a file is replaced, its stored name is checked: if that is `manual.pdf`, the download
    // must be a PDF, even if the request's filename has no such ending.
    await refuseWebPage(path, file, previous?.localName || file.filename);
    return { path, filename: file.filename, described: describeRemoteFile(file), previous };
  } catch (error) {
    // The caller learns the path only on success, so a partial or refused file has to be removed
    // here.
    removeWhenFree(path);
    throw error;
  }
}
