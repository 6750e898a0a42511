import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import type { GenerateModelCode } from "../db/asset-code.ts";
import { type ChangeServices, recordAssetChange } from "./asset-change.ts";
import type { AssetServices } from "./asset-services.ts";
import { type CoverServices, type GivenCover, storeFirstCover } from "./covers/first-cover.ts";

interface AssetRequest extends GivenCover {
  name?: string;
  source?: string;
  sourceUrl?: string;
  /** Names the asset at its source. */
  modelId?: string;
  /** A file that is only noted here, and downloaded when somebody wants it. */
  fileUrl?: string;
  tags: string[];
}

type Library = ChangeServices &
  CoverServices &
  Pick<AssetServices, "syncModelTags"> & { db: Database; generateModelCode: GenerateModelCode };

/** Makes an asset from what somebody knows about it, without any file. */
export async function createAsset(library: Library, request: AssetRequest, actor?: EventActor) {
  const id = randomUUID();
  // An address that can't be read fails the request, so it comes before the cover is stored.
  const files = request.fileUrl ? [remoteFile(request.fileUrl)] : [];
  const cover = await storeFirstCover(library, id, request);
  const asset = {
    id,
    code: library.generateModelCode(),
    name: request.name || "Unnamed Model",
    cover,
    tags: request.tags,
    source: request.source ?? "local",
    sourceUrl: request.sourceUrl || null,
    modelId: request.modelId || null,
    files,
    addedAt: new Date().toISOString(),
    hasDownloads: 0,
    isFavorite: false,
    colorLabel: null,
    assetType: "3d_model",
    version: 1,
    rating: 0,
    printCount: 0,
    notes: "",
    status: 2,
    deleted: false,
    versions: [],
  };
  library.db.transaction(() => {
    insertAsset(library.db, asset);
    library.syncModelTags(id, asset.tags);
  })();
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

/** What isn't named here has the value of a new row already. */
function insertAsset(db: Database, asset: { id: string; files: AssetFileEntry[]; tags: string[] }): void {
  db.prepare(`
    INSERT INTO models (id, code, name, cover, source, sourceUrl, modelId, files, tags, addedAt, status)
    VALUES (@id, @code, @name, @cover, @source, @sourceUrl, @modelId, @files, @tags, @addedAt, @status)
  `).run({ ...asset, files: JSON.stringify(asset.files), tags: JSON.stringify(asset.tags) });
}

function remoteFile(url: string): AssetFileEntry {
  const name = new URL(url).pathname.split("/").pop() || "model.stl";
  return { name, url, downloaded: false, localName: null, size: 0 };
}
