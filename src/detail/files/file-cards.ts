import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";

/*
 * The cards of an asset's files, in the strip of 3D files and in the gallery of pictures, or in a product's. The one whose
 * file is shown large is marked among all cards of the same tab.
 */

interface FileCard {
  name: string;
  /** Stands where there is no picture. */
  label: string;
  /** Addresses; the first that holds a picture is shown. */
  pictures: readonly string[];
  isActive: boolean;
  /** Without it, the card does nothing. */
  onOpen?: () => void;
  onPress?: () => void;
  onDrag?: (event: DragEvent) => void;
}

export function createFileCard({ name, label, pictures, isActive, onOpen, onPress, onDrag }: FileCard): HTMLElement {
  const open = el(
    "button",
    { type: "button", className: "open", title: name, disabled: !onOpen },
    el("div", { className: "box" }, label),
    el("div", { className: "cut", dir: "auto" }, name),
  );
  const copyTitle = translate("detail.copyFileNameTitle");
  const copy = el("button", { type: "button", className: "copy glass", title: copyTitle }, "⧉");
  const card = el("div", { className: "file-card", draggable: Boolean(onDrag) }, open, copy);
  card.classList.toggle("active", isActive);
  showCardPicture(card, pictures);
  copy.addEventListener("click", () => void copyName(name));
  open.addEventListener("click", () => {
    markActive(card);
    onOpen?.();
  });
  if (onPress) card.addEventListener("mousedown", onPress);
  if (onDrag) card.addEventListener("dragstart", onDrag);
  return card;
}

/** Puts the first of the pictures that exists in the place of the one before. */
export function showCardPicture(card: HTMLElement, [address, ...others]: readonly string[]): void {
  const box = card.querySelector(".box")!;
  box.querySelector("img")?.remove();
  box.classList.toggle("placeholder", !address);
  if (!address) return;
  // As an element of its own, the picture would be dragged in the place of the card.
  const picture = el("img", { src: address, loading: "lazy", draggable: false, alt: "" });
  picture.addEventListener("error", () => picture.isConnected && showCardPicture(card, others));
  box.prepend(picture);
}

function markActive(card: HTMLElement): void {
  const others = card.closest('[role="tabpanel"]')?.querySelectorAll(".file-card.active") ?? [];
  for (const other of others) other.classList.remove("active");
  card.classList.add("active");
}

async function copyName(name: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(name);
    showToast(translate("detail.copiedToast", name), "success");
  } catch {
    // The browser doesn't allow it.
  }
}
