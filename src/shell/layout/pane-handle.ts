/** One border between panes, as its handle sees it. A value is what is stored, a size is what is laid out. */
export interface PaneBorder {
  axis: "x" | "y";
  /** Whether the pane grows when the pointer moves right or down (1) or left (-1). */
  growth: 1 | -1;
  value: () => number;
  setValue: (value: number) => void;
  sizePx: () => number;
  limitsPx: () => { minPx: number; maxPx: number };
  valueOfSize: (sizePx: number) => number;
  save: () => void;
  /** Back to the default, which then holds again. */
  reset: () => void;
  onDrag: (isDragging: boolean) => void;
}

const keyStepPx = 16;
let isAnyDragging = false;

/** Lets the user move a border with the pointer or with the keyboard. */
export function bindPaneHandle(handle: HTMLElement, border: PaneBorder): void {
  let endDrag: ((isKept: boolean) => void) | undefined;

  handle.addEventListener("pointerdown", startDrag);
  handle.addEventListener("dblclick", border.reset);
  handle.addEventListener("keydown", (event) => {
    const act = actionOfKey(event.key);
    if (!act) return;
    event.preventDefault();
    endDrag?.(false);
    act();
  });

  function startDrag(start: PointerEvent): void {
    if (start.button !== 0 || isAnyDragging) return;
    start.preventDefault();
    handle.focus();
    handle.setPointerCapture(start.pointerId);

    const startSizePx = border.sizePx();
    const valueBefore = border.value();
    const listening = new AbortController();
    const options = { signal: listening.signal };
    endDrag = finish;
    mark(true);

    handle.addEventListener("pointermove", onlyThisPointer(move), options);
    handle.addEventListener("pointerup", onlyThisPointer(finish.bind(null, true)), options);
    handle.addEventListener("pointercancel", onlyThisPointer(finish.bind(null, false)), options);
    handle.addEventListener("lostpointercapture", onlyThisPointer(finish.bind(null, false)), options);
    window.addEventListener("blur", () => finish(false), options);
    // Ahead of everyone else: this Escape ends the drag and closes nothing.
    window.addEventListener("keydown", cancelOnEscape, { ...options, capture: true });

    function move(event: PointerEvent): void {
      const offsetPx = border.axis === "x" ? event.clientX - start.clientX : event.clientY - start.clientY;
      border.setValue(border.valueOfSize(startSizePx + offsetPx * border.growth));
    }

    function finish(isKept: boolean): void {
      listening.abort(); // first, since releasing the pointer reports a lost capture
      endDrag = undefined;
      if (isKept) border.save();
      else border.setValue(valueBefore);
      mark(false);
      if (handle.hasPointerCapture(start.pointerId)) handle.releasePointerCapture(start.pointerId);
    }

    function cancelOnEscape(event: KeyboardEvent): void {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      finish(false);
    }

    function onlyThisPointer(react: (event: PointerEvent) => void) {
      return (event: PointerEvent) => {
        if (event.pointerId === start.pointerId) react(event);
      };
    }
  }

  function mark(isDragging: boolean): void {
    isAnyDragging = isDragging;
    handle.classList.toggle("dh-active", isDragging);
    border.onDrag(isDragging);
  }

  function actionOfKey(key: string): (() => void) | undefined {
    const [shrink, grow] = border.axis === "x" ? ["ArrowLeft", "ArrowRight"] : ["ArrowUp", "ArrowDown"];
    if (key === "Enter") return border.reset;
    if (key === "Home") return () => resizeTo(border.limitsPx().minPx);
    if (key === "End") return () => resizeTo(border.limitsPx().maxPx);
    if (key === shrink) return () => resizeTo(border.sizePx() - keyStepPx * border.growth);
    if (key === grow) return () => resizeTo(border.sizePx() + keyStepPx * border.growth);
  }

  function resizeTo(sizePx: number): void {
    border.setValue(border.valueOfSize(sizePx));
    border.save();
  }
}
