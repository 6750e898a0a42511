import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { Failure } from "../../../common/failure.ts";
import { IS_KEPT, type ThinAssetRecord } from "../../db/asset-record.ts";
import { mayLackChanges } from "../../db/copied-versions.ts";
import { isManagedFolder, placeNewFile } from "../../files/asset-files.ts";
import { removeWhenFree } from "../../files/held-files.ts";
import { type OwnedTarget, ownedPath } from "../../files/owned-path-operations.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { type LibraryFolders, placesOfPictures } from "../places/asset-places.ts";
import { withPlaceUsers } from "../places/current-place-users.ts";
import { changeAssetFiles } from "../unfinished-assets.ts";

export interface CoverLibrary {
  db: Database;
  DIRS: LibraryFolders;
}

type AssetWithCover = Pick<ThinAssetRecord, "id" | "folder" | "cover">;

/** The page looks for a cover of this name in the asset's folder, and for every other one in the covers folder. */
const FOLDER_COVER = "cover.png";

const assetGone = () => new Failure(404, "Not found");
const noFolder = () => new Error("The asset has no folder for a cover");

/**
 * Gives an asset that has no cover one of its own pictures, and answers the cover's name; null when the asset is gone.
 * The asset is read when all is ready: it may have changed while the picture was.
 */
export function writeFirstCover(library: CoverLibrary, assetId: string, picture: Uint8Array): Promise<string | null> {
  const { db, DIRS } = library;
  return changeAssetFiles(library, assetId, async (writer) => {
    const asset = findAsset(db, assetId);
    if (!asset || asset.cover) return asset?.cover ?? null;
    const { path, name } = placeFirstCover(DIRS, asset);
    const staged = writer.stageFile(path);
    await writeFile(staged, picture);
    await writer.settle();
    const latest = findAsset(db, assetId);
    if (!latest || latest.cover) return latest?.cover ?? null; // the user has chosen one meanwhile
    writer.commit(() => {
      db.prepare("UPDATE models SET cover = ? WHERE id = ?").run(name, assetId);
    });
    return name;
  });
}

/** Makes an uploaded picture the cover of an asset, and answers the cover's name. */
export async function replaceCover(
  library: CoverLibrary & ChangeServices,
  { id, cover: oldCover }: Pick<ThinAssetRecord, "id" | "cover">,
  picture: Uint8Array,
  actor?: EventActor,
): Promise<string> {
  const cover = coverNameOf(id);
  await storeCover(library, id, cover, picture);
  // The page gives assets their first covers by itself: that is nobody's work, and no reason to lose any.
  const isByHand = Boolean(oldCover) && actor?.type !== "plugin";
  recordAssetChange(library, {
    actor,
    id,
    before: { cover: oldCover },
    after: { cover },
    sidecarsOf: isByHand || !mayLackChanges(library.db, id) ? [id] : [],
    workedOn: isByHand ? [id] : [],
    pluginAudit: { operation: "UPDATE_COVER" },
    event: { type: "model.updated", payload: { id, field: "cover" } },
  });
  return cover;
}

/** Puts a picture into the covers folder and makes it the cover of an asset. Whom that concerns is told by the caller. */
export async function storeCover(
  library: CoverLibrary,
  assetId: string,
  cover: string,
  picture: Uint8Array,
): Promise<void> {
  const { db, DIRS } = library;
  const former = await changeAssetFiles(library, assetId, async (writer) => {
    await writeFile(writer.stageFile(ownedPath(DIRS.covers, cover)), picture);
    await writer.settle();
    const asset = findAsset(db, assetId); // it may have changed while the picture was written
    if (!asset) throw assetGone();
    const places = asset.cover === cover ? [] : placesOfPictures(DIRS, asset);
    for (const { root, name } of places) ownedPath(root, name); // one that can't be removed is refused before all else
    writer.commit(() => {
      db.prepare("UPDATE models SET cover = ?, version = version + 1 WHERE id = ?").run(cover, assetId);
    });
    return places;
  });
  await removeUnused(library, former); // last: the page may have shown it until now
}

/** Undefined for an asset that is gone, or about to go. */
function findAsset(db: Database, id: string): AssetWithCover | undefined {
  return db
    .prepare<[string], AssetWithCover>(`SELECT id, folder, cover FROM models WHERE id = ? AND ${IS_KEPT}`)
    .get(id);
}

function coverNameOf(assetId: string): string {
  return `${assetId}.png`;
}

/** A picture of the asset's own that bears the name already is no cover, and stays what it is. */
function placeFirstCover(DIRS: LibraryFolders, { id, folder }: Pick<ThinAssetRecord, "id" | "folder">) {
  if (!folder) throw noFolder();
  const inFolder = isManagedFolder(folder) ? placeNewFile(DIRS, { folder }, FOLDER_COVER).path : null;
  if (inFolder && !existsSync(inFolder)) return { path: inFolder, name: FOLDER_COVER };
  return { path: ownedPath(DIRS.covers, coverNameOf(id)), name: coverNameOf(id) };
}

async function removeUnused(library: CoverLibrary, places: readonly OwnedTarget[]): Promise<void> {
  if (places.length === 0) return;
  await withPlaceUsers(library, places, (isUnused) => {
    for (const place of places.filter((one) => isUnused(one))) {
      try {
        removeWhenFree(ownedPath(place.root, place.name));
      } catch {
        // The new cover stands; what is left of the old one disturbs nobody.
      }
    }
  });
}
