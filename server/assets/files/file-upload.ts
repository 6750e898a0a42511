import { writeFile } from "node:fs/promises";
import type { EventActor } from "../../../common/asset-events.ts";
import { extToFileType } from "../../../common/asset-types.ts";
import { removeWhenFree, renameWhenFree } from "../../files/held-files.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { enqueueAnalysis, type SchedulePreview } from "../asset-pipeline.ts";
import { arrivalPath } from "../places/storage-disk.ts";
import { findContentTwin, reuse } from "./content-twin.ts";
import { addFileToAsset, type FileServices } from "./new-file.ts";
import { storedName } from "./stored-name.ts";

interface UploadedFile {
  filename: string;
  content: Buffer | AsyncIterable<Uint8Array>;
  description?: string;
}

type Library = ChangeServices & FileServices & { DIRS: { covers: string }; schedulePreview: SchedulePreview };

/** Adds an uploaded file to an asset, unless another asset holds the same content: then that one is named. */
export async function uploadIntoAsset(
  library: Library,
  assetId: string,
  { content, ...file }: UploadedFile,
  actor?: EventActor,
) {
  // The asset may change while the file is on its way: only when it is there, its place is chosen.
  const arrival = arrivalPath(library.DIRS.downloads);
  try {
    await writeFile(arrival, content);
    const twin = await findContentTwin(library, arrival, assetId);
    if (twin) return reuse(library, twin, actor);
    return await addArrived(library, assetId, { arrival, ...file }, actor);
  } finally {
    removeWhenFree(arrival);
  }
}

async function addArrived(
  library: Library,
  assetId: string,
  { arrival, filename, description }: { arrival: string } & Omit<UploadedFile, "content">,
  actor?: EventActor,
) {
  const { before, entry, path } = await addFileToAsset(library, assetId, {
    name: filename,
    url: null,
    localName: storedName(assetId, filename),
    replaces: () => false, // "body.stl" of another folder is another part
    write: (stagedPath) => renameWhenFree(arrival, stagedPath),
    actorId: actor?.id,
    describeRow({ modelId, localName }) {
      if (!description) return;
      library.db
        .prepare("UPDATE model_files SET description = ? WHERE modelId = ? AND localName = ?")
        .run(description, modelId, localName);
    },
  });
  const { db, DIRS, schedulePreview, emitEvent } = library;
  schedulePreview({ db, DIRS, modelId: assetId, filePath: path, emitEvent });
  enqueueAnalysis({ db, DIRS, modelId: assetId, filePath: path, filename });
  const { localName, size } = entry;
  recordAssetChange(library, {
    actor,
    id: assetId,
    before,
    after: library.getModelById(assetId),
    sidecarsOf: [assetId],
    audit: "UPDATE",
    pluginAudit: { operation: "UPLOAD_FILE", metadata: { filename, size } },
    event: { type: "model.file_uploaded", payload: { id: assetId, filename, size } },
  });
  return { success: true, localName, size, fileType: extToFileType(filename) };
}
