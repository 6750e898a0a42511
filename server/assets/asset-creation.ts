import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import type { GenerateModelCode } from "../db/asset-code.ts";
import { type ChangeServices, recordAssetChange } from "./asset-change.ts";
import type { AssetServices } from "./asset-services.ts";
import { type CoverServices, type GivenCover, stageFirstCover } from "./covers/first-cover.ts";
import { storeNewAsset } from "./unfinished-assets.ts";

interface AssetRequest extends GivenCover {
  name?: string;
  source?: string;
  sourceUrl?: string;
  /** Names the asset at its source. */
  modelId?: string;
  /** A file that is only noted here, and downloaded when somebody wants it. */
  fileUrl?: string;
  tags: string[];
  notes?: string;
  rating?: number;
}

interface Library extends ChangeServices, CoverServices, Pick<AssetServices, "insertAsset"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  generateModelCode: GenerateModelCode;
}

/** Makes an asset from what somebody knows about it, without any file. */
export async function createAsset(library: Library, request: AssetRequest, actor?: EventActor) {
  const id = randomUUID();
  // An address that can't be read fails the request, so it comes before the cover is fetched.
  const files = request.fileUrl ? [remoteFile(request.fileUrl)] : [];
  const asset = await storeNewAsset(library, id, async (writer) => {
    const cover = await stageFirstCover(library, writer, id, request);
    const created = describeAsset(request, { id, code: library.generateModelCode(), cover, files });
    await writer.settle();
    writer.commit(() => library.insertAsset(created));
    return created;
  });
  const { name, source } = asset;
  recordAssetChange(library, {
    actor,
    id,
    before: null,
    after: asset,
    audit: "CREATE",
    pluginAudit: { operation: "CREATE_MODEL", metadata: { source } },
    event: { type: "model.created", payload: { id, name, source } },
    sidecarsOf: [id],
    sidecarsLast: true,
  });
  return asset;
}

/** The asset as the answer tells of it. */
function describeAsset(
  { name, tags, notes = "", rating = 0, source, sourceUrl, modelId }: AssetRequest,
  { id, code, cover, files }: { id: string; code: string; cover: string | null; files: AssetFileEntry[] },
) {
  return {
    id,
    code,
    name: name || "Unnamed Model",
    cover,
    tags,
    source: source ?? "local",
    sourceUrl: sourceUrl || null,
    modelId: modelId || null,
    files,
    addedAt: new Date().toISOString(),
    hasDownloads: 0,
    isFavorite: false,
    colorLabel: null,
    assetType: "3d_model",
    version: 1,
    rating,
    printCount: 0,
    notes,
    status: 2,
    deleted: false,
    versions: [],
  };
}

function remoteFile(url: string): AssetFileEntry {
  const name = new URL(url).pathname.split("/").pop() || "model.stl";
  return { name, url, downloaded: false, localName: null, size: 0 };
}
