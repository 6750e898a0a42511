const CONTROLS = ["a[href]", "button", "input", "select", "textarea", "[tabindex='0']"]
  .map((control) => `${control}:not(:disabled)`)
  .join();

/**
 * Lets Tab go round within an element that covers the page. The layer itself has the focus after a click beside its
 * controls: with a tab index of -1 it keeps it from the page below.
 */
export function keepTabInside(layer: HTMLElement): void {
  layer.tabIndex = -1;
  layer.addEventListener("keydown", (event) => goRound(layer, event));
}

function goRound(layer: HTMLElement, event: KeyboardEvent): void {
  if (event.key !== "Tab" || event.defaultPrevented) return;
  const controls = [...layer.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    (control) => control.tabIndex >= 0 && control.checkVisibility(),
  );
  const [first, last] = [controls[0]!, controls.at(-1)!];
  const [end, opposite] = event.shiftKey ? [first, last] : [last, first];
  const focused = document.activeElement!;
  const isAroundAll = focused !== first && focused.contains(first); // the box itself, or the page
  if (focused !== end && !isAroundAll) return;
  event.preventDefault();
  opposite.focus();
}

/** A press that began in the box, such as marking a text, is no click beside it, wherever it ends. */
export function onClickBeside(layer: HTMLElement, close: () => void): void {
  let beganBeside = false;
  layer.addEventListener("pointerdown", ({ target }) => {
    beganBeside = target === layer;
  });
  layer.addEventListener("click", ({ target }) => {
    if (target === layer && beganBeside) close();
  });
}

/**
 * Takes the focus whenever the layer is shown, and gives it back when it is hidden: the page's Escape key does that
 * without telling anybody.
 */
export function followWithFocus(layer: HTMLElement, box: HTMLElement): void {
  let focusedBefore: HTMLElement | null = null;
  const hasKeys = () => !layer.hidden && layer.isConnected;
  new MutationObserver(() => {
    document.removeEventListener("keydown", takeKeys, true);
    if (hasKeys()) {
      document.addEventListener("keydown", takeKeys, true);
      if (layer.contains(document.activeElement)) return;
      focusedBefore = document.activeElement as HTMLElement | null;
      box.focus();
    } else if (layer.contains(document.activeElement) || document.activeElement === document.body) {
      focusedBefore?.focus();
    }
  }).observe(layer, { attributeFilter: ["hidden"] });

  /** A control that is disabled or taken away leaves the focus to the page, where the next Tab would go on. */
  function takeKeys(event: KeyboardEvent): void {
    if (!hasKeys()) document.removeEventListener("keydown", takeKeys, true);
    else if (document.activeElement === document.body) goRound(layer, event);
  }
}
