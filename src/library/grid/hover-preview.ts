import { assetCoverUrl, assetImageUrl } from "../../shell/assets/asset-addresses.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { byId } from "../../shell/element.ts";

const DELAY_MS = 300;
const GAP_PX = 12;
const EDGE_PX = 4;
/** Taken for the preview as long as it has no size of its own. */
const USUAL_SIZE_PX = 320;

interface Size {
  width: number;
  height: number;
}

let hoveredCard: HTMLElement | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;

/** The asset whose card is under the pointer. */
export function getHoveredAssetId(): string | null {
  return (hoveredCard?.isConnected && hoveredCard.dataset.id) || null;
}

/** Shows the cover of a card large when the pointer rests on it. */
export function bindHoverPreview(options: {
  cards: HTMLElement;
  cardSelector: string;
  findAsset: (id: string) => Asset | undefined;
  mayShow: () => boolean;
}): void {
  const { cards, cardSelector, findAsset, mayShow } = options;
  // Whatever else the pointer gets to counts, too: nobody hears it leave the cards when a dialog opens over them and
  // changes at once, as when a picture is pasted.
  document.addEventListener("pointerover", ({ target }) => {
    const card = (target as Element).closest<HTMLElement>(cardSelector);
    hover(cards.contains(card) ? card : null);
  });
  cards.addEventListener("pointerleave", () => hover(null));
  cards.addEventListener("pointerdown", hideHoverPreview); // it would cover the menu, or where a dragged card may go

  function hover(card: HTMLElement | null) {
    if (card === hoveredCard) return;
    hoveredCard = card;
    hideHoverPreview();
    if (!card) return;
    timer = setTimeout(() => {
      const asset = findAsset(card.dataset.id ?? "");
      if (asset && card.isConnected && mayShow()) showHoverPreview(asset, card);
    }, DELAY_MS);
  }
}

function showHoverPreview(asset: Asset, card: HTMLElement): void {
  const preview = byId("hover-preview");
  const image = byId<HTMLImageElement>("hover-preview-img");
  const cover = assetCoverUrl(asset);
  if (!preview || !image || !cover) return;
  const spares = [assetImageUrl(asset)].filter((spare) => spare !== null && spare !== cover);
  image.onload = () => {
    preview.hidden = false;
    const { width, height } = preview.getBoundingClientRect();
    const size = { width: width || USUAL_SIZE_PX, height: height || USUAL_SIZE_PX };
    const place = placeBeside(card.getBoundingClientRect(), size, { width: innerWidth, height: innerHeight });
    preview.style.left = `${place.left}px`;
    preview.style.top = `${place.top}px`;
  };
  image.onerror = () => {
    const spare = spares.shift();
    if (spare) image.src = spare;
    else hideHoverPreview();
  };
  image.src = cover;
}

export function hideHoverPreview(): void {
  clearTimeout(timer);
  const preview = byId("hover-preview");
  const image = byId<HTMLImageElement>("hover-preview-img");
  if (preview) preview.hidden = true;
  if (image) image.onload = image.onerror = null; // a picture that comes late stays away
}

/** Right of the card, else left of it; what is as wide as the window, such as a row of the list, gets it below or above. */
export function placeBeside(card: DOMRect, preview: Size, viewport: Size): { left: number; top: number } {
  const right = card.right + GAP_PX;
  const left = card.left - GAP_PX - preview.width;
  const top = within(card.top, preview.height, viewport.height);
  if (right + preview.width <= viewport.width) return { left: right, top };
  if (left >= 0) return { left, top };
  const below = card.bottom + GAP_PX;
  const isRoomBelow = below + preview.height <= viewport.height;
  return {
    left: within(card.left, preview.width, viewport.width),
    top: within(isRoomBelow ? below : card.top - GAP_PX - preview.height, preview.height, viewport.height),
  };
}

function within(wanted: number, size: number, available: number): number {
  return Math.max(EDGE_PX, Math.min(available - size - EDGE_PX, wanted));
}
