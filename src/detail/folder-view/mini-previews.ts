import { renderThumbnail } from "../../preview/covers/thumb-renderer.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import type { FolderItem } from "./folder-items.ts";

const FORMATS: ReadonlySet<string> = new Set(["stl", "3mf", "obj"]);
const PART_COLORS = ["#00c270", "#4a9eff", "#ff9f43", "#ff6b9d", "#a29bfe", "#55efc4"];
const SIZE_PX = 180;
const MAX_RUNNING = 2;
const MARGIN_PX = 80;

/** Draws the models whose cards come into view, two at a time, and none while the page is hidden. */
export function queueMiniPreviews(
  cards: ReadonlyMap<HTMLElement, FolderItem>,
  scroller: HTMLElement,
  signal: AbortSignal,
): void {
  const waiting: HTMLElement[] = [];
  let running = 0;
  const views = new IntersectionObserver(
    (entries) => {
      const shown = entries.filter((entry) => entry.isIntersecting).map((entry) => entry.target as HTMLElement);
      for (const card of shown) views.unobserve(card);
      waiting.push(...shown);
      startNext();
    },
    { root: scroller, rootMargin: `${MARGIN_PX}px` },
  );
  for (const [card, { type, extension }] of cards) if (type === "3d" && FORMATS.has(extension)) views.observe(card);
  signal.addEventListener("abort", () => views.disconnect());
  document.addEventListener("visibilitychange", startNext, { signal });

  function startNext(): void {
    while (running < MAX_RUNNING && waiting.length > 0 && !signal.aborted && document.visibilityState === "visible") {
      const card = waiting.shift()!;
      running++;
      void renderMiniPreview(card, cards.get(card)!, signal).finally(() => {
        running--;
        startNext();
      });
    }
  }
}

async function renderMiniPreview(card: HTMLElement, { url, extension }: FolderItem, signal: AbortSignal) {
  const look = { isCloseUp: true, partColors: extension === "3mf" ? PART_COLORS : undefined };
  const picture = await renderThumbnail(url, extension, Math.round(SIZE_PX * devicePixelRatio), signal, look);
  if (signal.aborted) return;
  const placeholder = card.querySelector(".model-placeholder");
  if (picture)
    placeholder?.replaceWith(el("img", { className: "model-picture", alt: "", src: picture, draggable: false }));
  else placeholder?.replaceChildren(el("span", { className: "hint" }, translate("folderView.loadFailed")));
}
