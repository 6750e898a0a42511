import { writeFile } from "node:fs/promises";
import type { EventActor } from "../../../common/asset-events.ts";
import { extToFileType, extToType } from "../../../common/asset-types.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { addFileToAsset, type FileServices } from "./new-file.ts";
import { storedName } from "./stored-name.ts";

interface Attachment {
  filename: string;
  content: Buffer;
  description?: string;
  versionNote?: string;
}

/** Adds a file of any kind to an asset, also one that the asset has already. */
export async function attachFile(
  library: ChangeServices & FileServices,
  assetId: string,
  { filename, content, description, versionNote }: Attachment,
  actor?: EventActor,
) {
  const { before, entry } = await addFileToAsset(library, assetId, {
    name: filename,
    url: null,
    localName: storedName(`${assetId}_${Date.now()}`, filename),
    replaces: () => false,
    write: (stagedPath) => writeFile(stagedPath, content),
    actorId: actor?.id,
    describeRow({ modelId, localName }) {
      if (!description && !versionNote) return;
      library.db
        .prepare("UPDATE model_files SET description = ?, versionNote = ? WHERE modelId = ? AND localName = ?")
        .run(description || null, versionNote || null, modelId, localName);
    },
  });
  const { localName, size } = entry;
  const fileType = extToFileType(filename);
  recordAssetChange(library, {
    actor,
    resource: "model_files",
    id: assetId,
    before: { modelId: assetId, fileCount: before.files.length },
    after: { modelId: assetId, file: entry },
    sidecarsOf: [assetId],
    workedOn: [assetId],
    pluginAudit: { operation: "UPLOAD_FILE", metadata: { description, versionNote } },
    event: { type: "model.file_added", payload: { id: assetId, filename, fileType, size } },
  });
  return { localName, fileType, size, assetType: extToType(fileType) };
}
