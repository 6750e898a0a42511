import { fileToType } from "../../../common/asset-types.ts";
import { findDescribedFiles } from "../../../common/product/described-files.ts";
import { assetKindFromName, type ProductFileKind } from "../../../common/product/file-kinds.ts";
import { decidePictureRoles, kindOfFile } from "../../../common/product/picture-roles.ts";
import { guessMediaRole, normalizeMediaRole, type ProductMediaItem } from "../../../common/product/product-media.ts";
import { createDistinctNames } from "../../files/free-name.ts";
import type { ProductAsset } from "../product-asset.ts";
import { sanitizeFilename } from "../safe-file-name.ts";
import type { Attachment } from "./attachments.ts";

const FOLDERS: Partial<Record<ProductFileKind, string>> = {
  image: "assets/images",
  video: "assets/videos",
  document: "assets/documents",
  spreadsheet: "assets/documents",
};

/** The names that the files get in a package, in the same order. */
export function nameEntries(attachments: readonly Attachment[]): string[] {
  const nameEntry = createDistinctNames();
  return attachments.map((file) => {
    const folder = FOLDERS[kindOf(file)] ?? "assets/raw";
    return nameEntry(`${folder}/${sanitizeFilename(file.name, "asset.bin")}`);
  });
}

/** A media item for each file of a package, with all that the product says of it; then those that describe no file. */
export function describeEntries(
  { id: productId, properties: { media = [] } }: ProductAsset,
  attachments: readonly Attachment[],
  entryNames: readonly string[],
): Partial<ProductMediaItem>[] {
  const described = findDescribedFiles(productId, media, attachments);
  const itemOf = new Map([...described].map(([item, file]) => [file, item]));
  const pictures = attachments.filter(isPicture);
  const pictureRoles = decidePictureRoles(pictures.map((file) => ({ ...file, item: itemOf.get(file) })));
  const roleOf = new Map(pictures.map((picture, index) => [picture, pictureRoles[index]!]));
  const items = attachments.map((file, index) => {
    const { assetId, name, localName, role } = file;
    const source = assetId === productId ? "package" : "linked_asset";
    return {
      id: `${source}_${index + 1}`,
      role: roleOf.get(file) ?? (role ? normalizeMediaRole(role) : guessMediaRole(localName || name)),
      ...itemOf.get(file),
      kind: kindOfFile(file, itemOf.get(file)),
      path: entryNames[index]!,
      name,
      localName: localName ?? undefined,
      assetId,
      source,
    };
  });
  return [...items, ...media.filter((item) => !described.has(item))];
}

/** Also of a format that products call mere data, such as SVG: what the user sees as a picture is no document elsewhere. */
function isPicture({ localName, name }: Attachment): boolean {
  return fileToType(localName || name) === "image";
}

function kindOf({ localName, name }: Attachment): ProductFileKind {
  return assetKindFromName(localName || name);
}
