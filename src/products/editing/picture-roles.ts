import {
  PRODUCTPACK_MEDIA_ROLES,
  type ProductMediaItem,
  type ProductMediaRole,
} from "../../../common/product/product-media.ts";
import { fileDisplayName } from "../../detail/asset-files.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { type Product, type ProductFile, picturesOf } from "../product.ts";
import { mediaRoleLabel } from "../role-texts.ts";
import type { EditedPart, TakenEdit } from "./edited-part.ts";

/** Lets the user say what each picture of a product is for. */
export function createPictureRoles(saveButton: HTMLElement, onChange: () => void) {
  const rows = el("div");
  const title = el("h3", { className: "sec-label" }, translate("productPreview.mediaRoleTitle"));
  const root = el("section", { id: "_qv-media-roles", hidden: true }, title, rows, saveButton);
  /** What the user has chosen and not saved yet, by the picture's key. */
  const choices = new Map<string, ProductMediaRole>();
  const selects = new Map<ProductFile, HTMLSelectElement>();
  let product: Product;
  const part: EditedPart = { isDirty: () => choices.size > 0, takeEdit };
  return { root, part, show, chooseMainPicture };

  function show(shown: Product): void {
    product = shown;
    const pictures = picturesOf(product);
    root.hidden = pictures.length === 0;
    selects.clear();
    rows.replaceChildren(...pictures.map(createRow));
    showChoices();
  }

  function showChoices(): void {
    for (const [picture, select] of selects) select.value = roleOf(picture);
  }

  /** Takes the first picture; false when there is none. */
  function chooseMainPicture(): boolean {
    const [first] = picturesOf(product);
    if (!first) return false;
    choose(first, "main_image");
    show(product);
    return true;
  }

  /** There is one main picture: the one before becomes one of the others. */
  function choose(picture: ProductFile, role: ProductMediaRole): void {
    const former = picturesOf(product).filter((other) => role === "main_image" && roleOf(other) === "main_image");
    for (const other of former) choices.set(keyOf(other), "gallery_image");
    choices.set(keyOf(picture), role);
  }

  function takeEdit(): TakenEdit {
    const sent = new Map(choices);
    return {
      metadata: { media: applyRoles(product, roleOf) },
      settle() {
        for (const [key, role] of sent) if (choices.get(key) === role) choices.delete(key);
      },
    };
  }

  function createRow(picture: ProductFile): HTMLElement {
    const name = fileDisplayName(picture.file);
    const options = PRODUCTPACK_MEDIA_ROLES.map((role) => el("option", { value: role }, mediaRoleLabel(role)));
    const select = el("select", { "aria-label": name }, ...options);
    selects.set(picture, select);
    select.addEventListener("change", () => {
      choose(picture, select.value as ProductMediaRole);
      showChoices();
      onChange();
    });
    return el(
      "div",
      { className: "row" },
      el("span", { className: "cut", title: name }, name),
      el("span", { className: "select" }, select, icon("chevron-down", 14)),
    );
  }

  function roleOf(picture: ProductFile): ProductMediaRole {
    return choices.get(keyOf(picture)) ?? picture.role!;
  }
}

/**
 * What the product says of its media, with a role for each picture. Guessed ones are written, too: what the user has seen
 * here holds from then on.
 */
export function applyRoles(
  product: Product,
  roleOf: (picture: ProductFile) => ProductMediaRole,
): Partial<ProductMediaItem>[] {
  const pictures = picturesOf(product);
  const ofPictures = new Set(pictures.map(({ item }) => item));
  const others = (product.record.media ?? []).filter((item) => !ofPictures.has(item));
  const items = pictures.map((picture) => {
    const { item, asset, file } = picture;
    const { name } = file;
    const localName = file.localName ?? undefined;
    const owner = asset === product.asset ? {} : { assetId: asset.id };
    return { path: localName || name, ...item, ...owner, name, localName, kind: "image", role: roleOf(picture) };
  });
  return [...others, ...items];
}

function keyOf({ asset, file }: ProductFile): string {
  return `${asset.id}:${file.localName || file.name}`;
}
