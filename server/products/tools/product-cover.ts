/*
 * Checks that a product may get a new cover and that the wanted file is a picture of its own, then
 * stores the picture and records the change. The checks go from cheap to costly: record, file
 * name, disk, content. Each failed check throws a Refusal before anything is written.
 */
import { readFileSync } from "node:fs";
import { extname, win32 } from "node:path";
import type { EventActor } from "../../../common/asset-events.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { readAssetDetail } from "../../assets/asset-detail.ts";
import { type CoverLibrary, storeCover } from "../../assets/covers/cover-writer.ts";
import { Refusal } from "../../assistant/tools/tool-refusal.ts";
import { findOwnFile } from "../../files/asset-files.ts";
import { detectRemoteImageFormat } from "../../formats/file-signatures.ts";

export type ProductCoverLibrary = CoverLibrary & ChangeServices;

const PICTURE_EXTENSIONS = [".png", ".jpg", ".jpeg", ".webp", ".gif", ".svg"];

/** Makes one of a product's own pictures its cover. A cover that is there stays, unless it is to be replaced. */
export async function setProductCover(
  library: ProductCoverLibrary,
  { assetId, localName, replace }: { assetId: string; localName: string; replace: boolean },
  actor: EventActor,
) {
  const { db, DIRS } = library;
  const asset = readAssetDetail(db, assetId);
  if (!asset) throw new Refusal(`Asset "${assetId}" not found`);
  if (asset.assetType !== "product") throw new Refusal("Asset is not a ProductPack");
  const { cover: oldCover } = asset;
  // Comes before the file is looked at, so with a cover in place even an unusable file name is
  // answered with skipped.
  if (oldCover && !replace) return { assetId, cover: oldCover, skipped: true, reason: "cover_exists" };

  // The win32 variant cuts at both "/" and "\", so "../../other.png" becomes "other.png". Folders
  // play no part in the match below, and the first downloaded file of that name is taken.
  const fileName = win32.basename(localName);
  const file = asset.files.find((entry) => entry.downloaded && win32.basename(entry.localName ?? "") === fileName);
  if (!file) throw new Refusal("Downloaded file is not attached to this asset");
  const extension = extname(fileName).toLowerCase();
  if (!PICTURE_EXTENSIONS.includes(extension)) throw new Refusal("Cover source must be an image file");
  const path = findOwnFile(DIRS, asset, file);
  if (!path) throw new Refusal("Cover source file is missing on disk");
  const picture = readFileSync(path);
  // The extension proves nothing about the content: a text saved as "text.png" gets this far and
  // is stopped here.
  if (!detectRemoteImageFormat(picture)) throw new Refusal("Cover source is not a displayable image file");

  // "photo.JPEG" of asset "lamp" gives "lamp_productpack_cover.jpg".
  const cover = `${assetId}_productpack_cover${extension.replace("jpeg", "jpg")}`;
  // Stored before the change is recorded: if this fails, the record still names the old cover.
  await storeCover(library, assetId, cover, picture);
  const { role = null, kind = null } = file;
  recordAssetChange(library, {
    actor,
    id: assetId,
    before: { cover: oldCover },
    after: { cover },
    sidecarsOf: [assetId],
    audit: "UPDATE",
    pluginAudit: { operation: "SET_PRODUCT_COVER", metadata: { localName: fileName, role, kind } },
    event: { type: "model.updated", payload: { id: assetId, field: "cover", cover } },
  });
  return { assetId, cover, localName: fileName };
}
