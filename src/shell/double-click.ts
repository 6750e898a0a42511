/** Pressed several times on purpose: each press goes a step further. */
const REPEATED = "[data-repeated]";

/**
 * People also double-click where one click is enough. The second half would hit what the first has put in the place of
 * its target, or undo it. Gestures of the cards are heard before, and know their double clicks themselves.
 */
export function ignoreSecondClicks(): void {
  document.addEventListener(
    "click",
    (event) => {
      const target = event.target as Element;
      if (event.detail !== 2 || !target.closest("button, .overlay") || target.closest(REPEATED)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
}
