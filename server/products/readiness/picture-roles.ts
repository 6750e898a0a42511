/*
 * Gathers the files of a product and of its linked assets into one list, pairs them with the media
 * items that describe them, keeps the pictures and lets decidePictureRoles settle their roles.
 */
import { findDescribedFiles } from "../../../common/product/described-files.ts";
import { isImageName } from "../../../common/product/file-kinds.ts";
import { decidePictureRoles } from "../../../common/product/picture-roles.ts";
import type { ProductMediaRole } from "../../../common/product/product-media.ts";
import type { ProductPackRecord } from "../../../common/product/product-record.ts";
import type { ReadinessContext } from "./readiness-context.ts";

/** The roles of all pictures that a product has, each file once. A media item counts when its file is there. */
export function readPictureRoles(
  { media = [] }: ProductPackRecord,
  { assetId, files, linkedAssets }: ReadinessContext,
): ProductMediaRole[] {
  const owned = [{ id: assetId, files }, ...linkedAssets].flatMap((asset) =>
    asset.files.map(({ name, localName, role }) => ({ assetId: asset.id, name, localName, role })),
  );
  const described = findDescribedFiles(assetId, media, owned);
  // Turned round, from file to item. The keys are the very objects in owned, so the lookup has to
  // come before the spread below makes copies.
  const itemOf = new Map([...described].map(([item, file]) => [file, item]));
  // A described file is judged by its item alone; its own names count when no item describes it.
  const pictures = owned
    .map((file) => ({ ...file, item: itemOf.get(file) }))
    .filter(({ item, localName, name }) =>
      item
        ? item.kind === "image" || isImageName(item.path)
        : [localName, name].some((candidate) => isImageName(candidate ?? "")),
    );
  return decidePictureRoles(pictures);
}
