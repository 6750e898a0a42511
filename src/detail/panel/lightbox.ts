import { byId } from "../../shell/element.ts";
import { createPageDialog } from "../../shell/overlays/page-dialog.ts";

let lightbox: ReturnType<typeof createPageDialog> | undefined;

/** Shows a picture over the whole window, until a click or Escape. */
export function openLightbox(address: string): void {
  const overlay = byId("lightbox");
  const picture = byId<HTMLImageElement>("lightbox-img");
  if (!overlay || !picture) return;
  picture.src = address;
  lightbox ??= createLightbox(overlay);
  lightbox.open();
}

function createLightbox(overlay: HTMLElement) {
  const dialog = createPageDialog(overlay);
  overlay.addEventListener("click", dialog.close);
  return dialog;
}
