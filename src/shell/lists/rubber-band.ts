import { byId, setHidden } from "../element.ts";

interface Point {
  clientX: number;
  clientY: number;
}

/** Lets a press beside the items of an area draw a frame; everything that it touches is caught. */
export function bindRubberBand(options: {
  area: HTMLElement;
  itemSelector: string;
  /** A press that moves less than this in both directions is a click. */
  minSizePx: number;
  onCaught: (caught: HTMLElement[], keepsOthers: boolean) => void;
}): void {
  const { area, itemSelector, minSizePx, onCaught } = options;
  const isFrame = ({ width, height }: DOMRect) => width >= minSizePx || height >= minSizePx;
  area.addEventListener("pointerdown", (start) => {
    const isOnScrollBar = start.target === area && start.offsetX >= area.clientWidth;
    if (start.button !== 0 || isOnScrollBar || (start.target as Element).closest(`${itemSelector}, button`)) return;
    const watch = new AbortController();
    const { signal } = watch;
    document.addEventListener("pointermove", draw, { signal });
    document.addEventListener("pointercancel", end, { signal });
    document.addEventListener("pointerup", release, { signal });

    function draw(event: PointerEvent) {
      const frame = frameBetween(start, event);
      drawBand(frame, isFrame(frame));
    }

    function end() {
      watch.abort();
      setHidden("rubber-band", true);
    }

    function release(event: PointerEvent) {
      end();
      const frame = frameBetween(start, event);
      if (!isFrame(frame)) return;
      const items = [...area.querySelectorAll<HTMLElement>(itemSelector)];
      onCaught(
        items.filter((item) => overlaps(item.getBoundingClientRect(), frame)),
        event.ctrlKey || event.metaKey,
      );
    }
  });
}

function drawBand(frame: DOMRect, isShown: boolean): void {
  const band = byId("rubber-band");
  if (!band) return;
  band.hidden = !isShown;
  Object.assign(band.style, {
    left: `${frame.left}px`,
    top: `${frame.top}px`,
    width: `${frame.width}px`,
    height: `${frame.height}px`,
  });
}

function frameBetween(one: Point, other: Point): DOMRect {
  const left = Math.min(one.clientX, other.clientX);
  const top = Math.min(one.clientY, other.clientY);
  return new DOMRect(left, top, Math.abs(one.clientX - other.clientX), Math.abs(one.clientY - other.clientY));
}

function overlaps(one: DOMRect, other: DOMRect): boolean {
  return one.left < other.right && one.right > other.left && one.top < other.bottom && one.bottom > other.top;
}
