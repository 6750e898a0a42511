import { findDescribedFiles } from "../../../common/product/described-files.ts";
import { isImageName } from "../../../common/product/file-kinds.ts";
import { guessMediaRole, normalizeMediaRole, type ProductMediaRole } from "../../../common/product/product-media.ts";
import type { ProductPackRecord } from "../../../common/product/product-record.ts";
import type { ReadinessContext } from "./readiness-context.ts";

/**
 * The roles of all pictures that a product has, each file once. A media item counts when its file is there; a file
 * without one has the role that its name suggests.
 */
export function readPictureRoles(
  { media = [] }: ProductPackRecord,
  { assetId, files, linkedAssets }: ReadinessContext,
): ProductMediaRole[] {
  const owned = [{ id: assetId, files }, ...linkedAssets].flatMap((asset) =>
    asset.files.map(({ name, localName, role }, index) => ({ assetId: asset.id, name, localName, role, index })),
  );
  const described = findDescribedFiles(assetId, media, owned);
  const withItem = new Set(described.values());
  return [
    ...media
      .filter((item) => described.has(item) && (item.kind === "image" || isImageName(item.path)))
      .map(({ role }) => role),
    ...owned
      .filter((file) => !withItem.has(file) && [file.localName, file.name].some((name) => isImageName(name ?? "")))
      .map(({ role, localName, name, index }) =>
        role ? normalizeMediaRole(role) : guessMediaRole(localName || name, index),
      ),
  ];
}
