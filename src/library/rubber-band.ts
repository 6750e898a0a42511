/*
 * Follows a press from the area to its release and reports the items under the frame drawn between
 * the two points. Each press sets up its own listeners and takes them away when it ends. Points,
 * frame and items are all measured in the coordinates of the window, so they can be compared
 * directly.
 */
import { byId } from "../shell/element.ts";

/** A press that moves less than this in both directions is a click. */
const MIN_SIZE_PX = 8;

interface Point {
  clientX: number;
  clientY: number;
}

/** Lets a press beside the items of an area draw a frame; everything that it touches is caught. */
export function bindRubberBand(options: {
  area: HTMLElement;
  itemSelector: string;
  onCaught: (caught: HTMLElement[], keepsOthers: boolean) => void;
}): void {
  const { area, itemSelector, onCaught } = options;
  area.addEventListener("pointerdown", (start) => {
    // A scroll bar at the right lies outside the client width: with 800 px of content, a press at
    // 805 is on the bar.
    const isOnScrollBar = start.target === area && start.offsetX >= area.clientWidth;
    if (start.button !== 0 || isOnScrollBar || (start.target as Element).closest(`${itemSelector}, button`)) return;
    const watch = new AbortController();
    const { signal } = watch;
    // Listening on the document keeps the frame going when the pointer leaves the area.
    document.addEventListener("pointermove", (event) => drawBand(frameBetween(start, event)), { signal });
    document.addEventListener("pointercancel", end, { signal });
    document.addEventListener("pointerup", release, { signal });

    // Also runs alone when the pointer is cancelled; then nothing is reported.
    function end() {
      watch.abort();
      const band = byId("rubber-band");
      if (band) band.hidden = true;
    }

    function release(event: PointerEvent) {
      end();
      const frame = frameBetween(start, event);
      if (!isFrame(frame)) return;
      const items = [...area.querySelectorAll<HTMLElement>(itemSelector)];
      // A frame that touches nothing still reports an empty list. The keys count as they are at
      // the release, not at the press.
      onCaught(
        items.filter((item) => overlaps(item.getBoundingClientRect(), frame)),
        event.ctrlKey || event.metaKey,
      );
    }
  });
}

function drawBand(frame: DOMRect): void {
  const band = byId("rubber-band");
  if (!band) return;
  band.hidden = !isFrame(frame);
  Object.assign(band.style, {
    left: `${frame.left}px`,
    top: `${frame.top}px`,
    width: `${frame.width}px`,
    height: `${frame.height}px`,
  });
}

/**
 * The drag may go in any direction: from (120, 80) to (100, 140) gives left 100, top 80, width 20,
 * height 60.
 */
function frameBetween(one: Point, other: Point): DOMRect {
  const left = Math.min(one.clientX, other.clientX);
  const top = Math.min(one.clientY, other.clientY);
  return new DOMRect(left, top, Math.abs(one.clientX - other.clientX), Math.abs(one.clientY - other.clientY));
}

function isFrame({ width, height }: DOMRect): boolean {
  return width >= MIN_SIZE_PX || height >= MIN_SIZE_PX;
}

/**
 * Items that merely share an edge with the frame aren't caught.
 */
function overlaps(one: DOMRect, other: DOMRect): boolean {
  return one.left < other.right && one.right > other.left && one.top < other.bottom && one.bottom > other.top;
}
