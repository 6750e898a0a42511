/*
 * Shows the pictures of a product as cards, followed by a chip with the count for each of the
 * listed roles. Both elements are made once and refilled by show. A click on a card hands its
 * picture to onPreview, and a drag hands it to dragProductFile.
 */
import type { ProductMediaRole } from "../../../common/product/product-media.ts";
import { fileDisplayName, fileExtension } from "../../detail/asset-files.ts";
import { createFileCard } from "../../detail/files/file-cards.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { countRole, findMainPicture, type Product, type ProductFile, picturesOf } from "../product.ts";
import { mediaRoleLabel } from "../role-texts.ts";
import { dragProductFile } from "./file-drag.ts";

/** The roles that most shops ask for. */
const COUNTED_ROLES: readonly ProductMediaRole[] = [
  "main_image",
  "gallery_image",
  "white_background",
  "lifestyle_image",
  "detail_image",
  "size_chart",
  "video",
  "document",
];

/** All pictures of a product, and how many there are for each use. */
export function createPictureGrid(onPreview: (picture: ProductFile) => void) {
  const grid = el("div", { id: "_qv-thumbs", className: "file-strip" });
  const counts = el("ul", { className: "chips num", "aria-label": translate("productPreview.mediaRoleTitle") });
  // The grid is returned a second time by itself, because the card places the preview before it
  // and scrolls to it.
  return { parts: [grid, counts], grid, show };

  function show(product: Product): void {
    const main = findMainPicture(product);
    // The main picture is recognized as an object and not by its address, so findMainPicture and
    // picturesOf have to be given the same product.
    const cards = picturesOf(product).map((picture) => createCard(picture, picture === main));
    const note = el("p", { className: "hint" }, translate("productPreview.noImages"));
    grid.replaceChildren(...(cards.length > 0 ? cards : [note]));
    counts.replaceChildren(
      ...COUNTED_ROLES.map((role) => {
        const count = countRole(product, role);
        const label = el("span", {}, el("b", {}, mediaRoleLabel(role)), ` ${count}`);
        // Roles without a file stay in the list, dimmed, with a count of 0.
        return el("li", { className: count > 0 ? "chip" : "chip dimmed" }, label);
      }),
    );
  }

  // A picture without an address still gets its card, with name and label but an empty list of
  // pictures.
  function createCard(picture: ProductFile, isMain: boolean): HTMLElement {
    const { file, url } = picture;
    return createFileCard({
      name: fileDisplayName(file),
      label: fileExtension(file).toUpperCase(),
      pictures: url ? [url] : [],
      isActive: isMain,
      onOpen: () => onPreview(picture),
      onDrag: (event) => dragProductFile(event, picture),
    });
  }
}
