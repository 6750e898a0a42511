import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import type { FolderItem } from "./folder-items.ts";

/** A card that can be clicked, marked and dragged. */
export function createFolderCard(item: FolderItem): HTMLElement {
  const badge = item.extension && el("span", { className: "glass ext" }, item.extension.toUpperCase());
  return el(
    "div",
    { className: "file-card", tabIndex: 0, role: "button", draggable: true, title: item.name, "aria-pressed": false },
    el("div", { className: "box" }, createPicture(item), badge),
    el("div", { className: "cut", dir: "auto" }, item.name),
  );
}

function createPicture({ type, url, extension }: FolderItem): HTMLElement {
  if (type === "other") return icon("file-text", 24);
  if (type === "3d") {
    const label = "folderView.clickToPreview";
    const hint = el("span", { className: "hint", "data-i18n": label }, translate(label));
    return el("div", { className: "model-placeholder" }, extension.toUpperCase() || "3D", hint);
  }
  // As an element of its own, the picture would be dragged in the place of the card.
  const picture = el("img", { alt: "", src: url, loading: "lazy", draggable: false });
  picture.addEventListener("error", () => (picture.hidden = true));
  return picture;
}
