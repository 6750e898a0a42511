import { assetCoverUrl, assetImageUrl } from "../../shell/assets/asset-addresses.ts";
import { assetTypeIconName } from "../../shell/assets/asset-icons.ts";
import { formatForName } from "../../shell/assets/format-registry.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { el } from "../../shell/element.ts";
import { icon } from "../../shell/icon-element.ts";

const TYPE_ICON_PX = 32;

/** An asset's cover; when it can't be shown, its first picture, and at last the icon of its type. */
export function createCardCover(asset: Asset): HTMLElement {
  const address = assetCoverUrl(asset);
  if (!address) return typeIcon(asset);
  const spares = [assetImageUrl(asset)].filter((spare) => spare !== null && spare !== address);
  const image = el("img", { alt: "", loading: "lazy", decoding: "async", draggable: false, src: address });
  // A document is known by its head, a drawing by its outline.
  if (asset.assetType === "document") image.classList.add("from-top");
  if (formatForName(asset.files?.[0]?.name ?? "")?.thumbnail === "vector") image.classList.add("whole");
  image.addEventListener("load", () => image.classList.add("loaded"));
  image.addEventListener("error", () => {
    const spare = spares.shift();
    if (spare) image.src = spare;
    else image.replaceWith(typeIcon(asset));
  });
  if (asset.assetType === "video" && asset.cover) moveUnderPointer(image, address);
  return image;
}

function typeIcon(asset: Asset): HTMLElement {
  return el("div", { className: "type" }, icon(assetTypeIconName(asset), TYPE_ICON_PX));
}

/** A video's cover has a short moving twin beside it, under a name of its own. */
function moveUnderPointer(image: HTMLImageElement, cover: string): void {
  const clip = cover.replace(/_preview\.(png|webp)$/, "_hover.webp");
  if (clip === cover) return;
  image.addEventListener("pointerenter", async () => {
    const probe = new Image();
    probe.src = clip;
    const isThere = await probe.decode().then(
      () => true,
      () => false, // not every video has one
    );
    if (isThere && image.matches(":hover")) image.src = clip;
  });
  image.addEventListener("pointerleave", () => {
    if (image.src.endsWith(clip)) image.src = cover;
  });
}
