import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { mainEntry } from "../../../common/main-file.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { enqueueAnalysis, type SchedulePreview } from "../../assets/asset-pipeline.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { storeNewAsset } from "../../assets/unfinished-assets.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { placeNewFile } from "../../files/asset-files.ts";
import { containedPath } from "../../files/contained-path.ts";

export interface FetchedLibrary extends ChangeServices, Pick<AssetServices, "getModelById" | "insertAsset"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  generateModelCode: GenerateModelCode;
  schedulePreview: SchedulePreview;
}

/** What is known of a model on another site. */
export interface FetchedAsset {
  /** A fresh random one. */
  id: string;
  name: string;
  /** The new folder below the downloads folder that gets its files. */
  folder: string;
  source: string;
  sourceUrl: string;
  /** Names the model at its source. */
  modelId: string | null;
  tags: readonly string[];
  collectionId: string | null;
}

/** What was put into the folder, by the names there. */
export interface FetchedContent {
  cover: string | null;
  images: string[];
  files: AssetFileEntry[];
}

/**
 * Brings a model from another site into the library as a new asset, tells everybody, and has its cover and its analysis
 * made. `fetchContent` fills the folder that it is given; when it throws, nothing is left of the asset.
 */
export async function storeFetchedAsset(
  library: FetchedLibrary,
  { id, tags, ...known }: FetchedAsset,
  fetchContent: (folder: string) => Promise<FetchedContent>,
  { actor, createdBy, announcedBy = actor }: { actor?: EventActor; createdBy: string; announcedBy?: EventActor },
): Promise<ThinAssetRecord> {
  const { DIRS, generateModelCode, insertAsset, getModelById } = library;
  await storeNewAsset(library, id, async (writer) => {
    const staged = writer.stageDirectory(containedPath(DIRS.downloads, known.folder));
    const content = await fetchContent(staged);
    await writer.settle();
    writer.commit(() => {
      insertAsset({ ...known, ...content, id, code: generateModelCode(), tags: [...tags] }, createdBy);
    });
  });
  const asset = getModelById(id)!;
  const { name, source, sourceUrl, modelId } = asset;
  recordAssetChange(library, {
    actor,
    id,
    before: null,
    after: asset,
    sidecarsOf: [id],
    audit: "CREATE",
    pluginAudit: {
      operation: "IMPORT_REMOTE",
      metadata: { source, sourceUrl, modelId, filesCount: asset.files.length },
    },
  });
  library.emitEvent("model.created", announcedBy, null, { id, name, source });
  orderCoverAndAnalysis(library, asset);
  return asset;
}

/** Of the file that decides what the asset shows; the site's own cover stays. */
function orderCoverAndAnalysis({ db, DIRS, schedulePreview, emitEvent }: FetchedLibrary, asset: ThinAssetRecord): void {
  const filename = mainEntry(asset.files)?.localName;
  if (!filename) return;
  const filePath = placeNewFile(DIRS, asset, filename).path;
  schedulePreview({ db, DIRS, modelId: asset.id, filePath, emitEvent });
  enqueueAnalysis({ db, DIRS, modelId: asset.id, filePath, filename });
}
