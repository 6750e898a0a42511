import { drawAnew, partsOf } from "../drawn-anew.ts";
import { el } from "../element.ts";

interface VirtualListOptions<Item> {
  /** Holds the items: a grid, or a block in which they stand below one another. All rows must be equally high. */
  root: HTMLElement;
  /** What scrolls; `root` lies in it, directly or deeper. */
  scroller: HTMLElement;
  keyOf: (item: Item) => string;
  draw: (item: Item) => HTMLElement;
  /** Everything that an item's look depends on, as a text: only when it differs is a drawn item drawn anew. */
  stampOf?: (item: Item) => string;
  /** Called again and again while the end of the list is near, so that more can be read. */
  onNearEnd?: () => void;
}

/** This far above and below what can be seen, items are drawn already. */
const MARGIN_PX = 800;
/** Drawn at first, to learn how high a row is. */
const FIRST_BATCH = 48;
/** Below this, two measurements of a row differ only by rounding. */
const ROUNDING_PX = 0.1;

/** An item, where it stands in the list, and which of its elements has the focus. */
interface FocusPlace {
  key: string;
  index: number;
  part: number;
}

interface DrawnItem {
  element: HTMLElement;
  stamp: string;
}

/**
 * A list of any length of which only the part near the viewport exists. Two empty blocks take the room of the rest,
 * so that the scroll bar tells the truth.
 */
export function createVirtualList<Item>(options: VirtualListOptions<Item>) {
  const { root, scroller, keyOf, draw, stampOf = JSON.stringify, onNearEnd = () => {} } = options;
  const above = el("div");
  const below = el("div");
  root.before(above);
  root.after(below);

  const drawn = new Map<string, DrawnItem>();
  let items: readonly Item[] = [];
  let range = { start: 0, end: 0 };
  let columnCount = 1;
  /** From the top of one row to the top of the next. */
  let rowPx = 0;
  /** What the reader sees first, kept in place when rows change their size; none at the top of the list. */
  let topRow: { index: number; hiddenShare: number } | null = null;

  let frame = 0;
  const sizes = new ResizeObserver(() => {
    frame ||= requestAnimationFrame(adapt); // later, since a change of size in here would count as an error
  });
  sizes.observe(root);
  sizes.observe(scroller);
  scroller.addEventListener("scroll", follow, { passive: true });
  scroller.style.overflowAnchor = "none"; // the browser's own corrections would work against ours
  return { show, reveal, elementOf, stop };

  /** Shows another list, or the same one changed, at the same scroll position. What hasn't changed stays, focus too. */
  function show(newItems: readonly Item[]): void {
    const focused = findFocus();
    items = newItems;
    refreshDrawn();
    drawRange(wantedRange());
    if (measure()) drawRange(wantedRange());
    if (focused && document.activeElement === document.body) giveFocusBack(focused);
    rememberTop();
    reportEnd();
  }

  /** Scrolls an item into view if need be; gives its element, or null when it isn't listed. */
  function reveal(key: string): HTMLElement | null {
    const index = items.findIndex((item) => keyOf(item) === key);
    if (index < 0) return null;
    adapt(); // a list that was hidden until now doesn't know yet how high its rows are
    const rowTop = Math.floor(index / columnCount) * rowPx;
    const hiddenAbove = hiddenPx();
    const lowestTop = hiddenAbove + scroller.clientHeight - rowPx;
    if (rowTop < hiddenAbove) scroller.scrollTop += rowTop - hiddenAbove;
    else if (rowTop > lowestTop) scroller.scrollTop += rowTop - lowestTop;
    follow();
    return elementOf(key);
  }

  /** The element of an item, if it is drawn at the moment. */
  function elementOf(key: string): HTMLElement | null {
    return drawn.get(key)?.element ?? null;
  }

  function stop(): void {
    sizes.disconnect();
    cancelAnimationFrame(frame);
    scroller.removeEventListener("scroll", follow);
    above.remove();
    below.remove();
  }

  function follow(): void {
    const wanted = wantedRange();
    if (wanted.start !== range.start || wanted.end !== range.end) drawRange(wanted);
    rememberTop();
    reportEnd();
  }

  /** Another width, card size or text size: the reader keeps seeing what they saw. */
  function adapt(): void {
    frame = 0;
    if (measure()) {
      const keptPx = topRow ? (Math.floor(topRow.index / columnCount) + topRow.hiddenShare) * rowPx : hiddenPx();
      drawRange(wantedRange(keptPx)); // what they see is never taken away, since it may have the focus
      if (topRow) scroller.scrollTop += keptPx - hiddenPx();
    }
    follow();
  }

  /** Reads the size of a row off those that are drawn; true when it has changed. */
  function measure(): boolean {
    if (items.length === 0) return false; // what stands there now is somebody's message
    const { display, gridTemplateColumns } = getComputedStyle(root);
    const columns = display === "grid" ? gridTemplateColumns.split(" ").length : 1;
    const rowCount = Math.ceil(root.childElementCount / columns);
    const first = root.firstElementChild?.getBoundingClientRect();
    const last = root.children[(rowCount - 1) * columns]?.getBoundingClientRect();
    if (!first?.height || !last) return false; // nothing to measure, or hidden
    const height = rowCount > 1 ? (last.top - first.top) / (rowCount - 1) : first.height;
    if (columns === columnCount && Math.abs(height - rowPx) < ROUNDING_PX) return false;
    columnCount = columns;
    rowPx = height;
    return true;
  }

  function wantedRange(hiddenAbove = hiddenPx()): { start: number; end: number } {
    if (rowPx === 0) return { start: 0, end: Math.min(items.length, FIRST_BATCH) };
    const rowCount = Math.ceil(items.length / columnCount);
    const firstRow = Math.floor((hiddenAbove - MARGIN_PX) / rowPx);
    const endRow = Math.ceil((hiddenAbove + scroller.clientHeight + MARGIN_PX) / rowPx);
    const start = Math.max(0, Math.min(firstRow, rowCount - 1)) * columnCount;
    return { start, end: Math.min(items.length, Math.max(1, endRow) * columnCount) };
  }

  function drawRange(wanted: { start: number; end: number }): void {
    range = wanted;
    const visible = items.slice(wanted.start, wanted.end);
    const keys = new Set(visible.map(keyOf));
    for (const [key, { element }] of drawn) {
      if (keys.has(key)) continue;
      element.remove();
      drawn.delete(key);
    }
    let place = root.firstElementChild;
    for (const item of visible) {
      const { element } = drawn.get(keyOf(item)) ?? drawItem(item);
      if (element === place) place = place.nextElementSibling;
      else root.insertBefore(element, place);
    }
    while (place) {
      const foreign = place; // such as a message that stood here while the list was empty
      place = place.nextElementSibling;
      foreign.remove();
    }
    const rowsBelow = Math.ceil(items.length / columnCount) - Math.ceil(wanted.end / columnCount);
    above.style.height = `${(wanted.start / columnCount) * rowPx}px`;
    below.style.height = `${rowsBelow * rowPx}px`;
  }

  function drawItem(item: Item): DrawnItem {
    const fresh = { element: draw(item), stamp: stampOf(item) };
    drawn.set(keyOf(item), fresh);
    return fresh;
  }

  function refreshDrawn(): void {
    for (const item of items) {
      const old = drawn.get(keyOf(item));
      if (!old || old.stamp === stampOf(item)) continue;
      drawAnew(old.element, drawItem(item).element);
    }
  }

  function findFocus(): FocusPlace | null {
    if (!root.contains(document.activeElement)) return null;
    for (const [offset, item] of items.slice(range.start, range.end).entries()) {
      const key = keyOf(item);
      const part = partsOf(elementOf(key)).indexOf(document.activeElement as HTMLElement);
      if (part >= 0) return { key, index: range.start + offset, part };
    }
    return null;
  }

  /** To the same item, drawn anew or moved; when it has gone, to the one that has taken its place. */
  function giveFocusBack({ key, index, part }: FocusPlace): void {
    const successor = items[Math.min(index, items.length - 1)];
    const element = elementOf(key) ?? (successor ? elementOf(keyOf(successor)) : null);
    partsOf(element)[part]?.focus({ preventScroll: true });
    if (!element?.contains(document.activeElement)) element?.focus({ preventScroll: true });
  }

  function rememberTop(): void {
    const hiddenRows = rowPx === 0 ? 0 : hiddenPx() / rowPx;
    const row = Math.floor(hiddenRows);
    topRow = hiddenRows > 0 ? { index: row * columnCount, hiddenShare: hiddenRows - row } : null;
  }

  /** How much of the list lies above the viewport. */
  function hiddenPx(): number {
    return scroller.getBoundingClientRect().top - above.getBoundingClientRect().top;
  }

  function reportEnd(): void {
    if (items.length > 0 && range.end === items.length) onNearEnd();
  }
}
