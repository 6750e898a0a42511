import { fileToType } from "../asset-types.ts";
import { assetKindFromName, isImageName, type ProductFileKind } from "./file-kinds.ts";
import { guessPictureRole, normalizeMediaRole, type ProductMediaItem, type ProductMediaRole } from "./product-media.ts";

interface Picture {
  /** What the product says of it. */
  item?: Pick<ProductMediaItem, "role">;
  /** What its asset says of the file. */
  role?: unknown;
  localName?: string | null;
  name?: string;
}

/**
 * What a file is to a product. An SVG or a TIFF counts as a picture only once the product has it as one; that goes with it
 * into other libraries.
 */
export function kindOfFile({ localName, name = "" }: Picture, item?: Pick<ProductMediaItem, "kind">): ProductFileKind {
  const fileName = localName || name;
  return item?.kind === "image" && fileToType(fileName) === "image" ? "image" : assetKindFromName(fileName);
}

/**
 * What each of a product's pictures is for, in the order in which they stand: what somebody has said, else what its name
 * suggests. The first picture is the main one, unless another is said to be; a drawing such as an SVG only when it is said
 * to be, since shops take none.
 */
export function decidePictureRoles(pictures: readonly Picture[]): ProductMediaRole[] {
  const said = pictures.map(({ item, role }) => item?.role ?? (role ? normalizeMediaRole(role) : null));
  let nextPlace = said.includes("main_image") ? 1 : 0;
  return pictures.map(({ localName, name }, index) => {
    const fileName = localName || name || "";
    const place = isImageName(fileName) ? nextPlace++ : 1;
    return said[index] ?? guessPictureRole(fileName, place);
  });
}
