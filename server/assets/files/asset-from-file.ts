import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { extToFileType, extToType } from "../../../common/asset-types.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import { placeNewFile } from "../../files/asset-files.ts";
import { fingerprintLocalBuffer } from "../../files/local-file-identity.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { enqueueAnalysis, type SchedulePreview } from "../asset-pipeline.ts";
import type { AssetServices } from "../asset-services.ts";
import { bringInOnce } from "../newcomers.ts";
import { storeNewAsset } from "../unfinished-assets.ts";
import { findContentTwin, reuse } from "./content-twin.ts";
import { storedName } from "./stored-name.ts";

interface Library extends ChangeServices, Pick<AssetServices, "insertAsset"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  generateModelCode: GenerateModelCode;
  schedulePreview: SchedulePreview;
}

/** Makes an asset of one uploaded file, unless another asset holds the same content: then that one is named. */
export async function createAssetFromFile(
  library: Library,
  { filename, content }: { filename: string; content: Buffer },
  actor?: EventActor,
) {
  const { db, DIRS, schedulePreview, emitEvent } = library;
  const id = randomUUID();
  const name = filename.replace(/\.[^.]+$/, "");
  const fileType = extToFileType(filename);
  const assetType = extToType(fileType);
  const { path, localName } = placeNewFile(DIRS, {}, storedName(id, filename));
  const fileHash = fingerprintLocalBuffer(content);
  const files = [{ name: filename, downloaded: true, localName, size: content.length, url: null }];
  const twin = await bringInOnce(db, (checkNewcomers) =>
    storeNewAsset(library, id, async (writer) => {
      const staged = writer.stageFile(path);
      await writeFile(staged, content);
      const found = await findContentTwin(library, staged);
      if (found) return found;
      await writer.settle();
      checkNewcomers([fileHash]);
      writer.commit(() => {
        const code = library.generateModelCode();
        library.insertAsset({ id, code, name, source: "local", files, fileHash }, actor?.id);
      });
      return null;
    }),
  );
  if (twin) return reuse(library, twin, actor);
  recordAssetChange(library, {
    actor,
    id,
    before: null,
    after: { name, assetType },
    sidecarsOf: [id],
    audit: "CREATE",
    event: { type: "model.created", payload: { id, name, assetType } },
  });
  schedulePreview({ db, DIRS, modelId: id, filePath: path, emitEvent });
  enqueueAnalysis({ db, DIRS, modelId: id, filePath: path, filename, assetType });
  return { success: true, id, name, assetType, fileType };
}
