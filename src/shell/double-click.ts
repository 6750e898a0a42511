import { isMadeHere } from "./element.ts";
import { topLayer } from "./overlays/layers.ts";

const FIELDS_WITH_LINES = "textarea, [contenteditable]";

interface Press {
  button: Element | null;
  /** The dialog that was open, if any. */
  layer: Element | null;
}

/**
 * People also double-click where one click is enough. The second half would hit what the first has put in the place of
 * its target, or undo it. Gestures of the cards are heard before, and know their double clicks themselves.
 *
 * Buttons that go a step further with each press, such as "Back", say so by `data-repeated`. What those of plug-ins do
 * only the plug-in knows: they hear every click, unless they or what is around them say `data-repeated="false"`.
 */
export function ignoreSecondClicks(): void {
  const buttonsOfDocument = new WeakSet<Element>(document.querySelectorAll("button"));
  let first: Press = { button: null, layer: null };
  const capture = { capture: true };

  document.addEventListener(
    "click",
    (event) => {
      const press = { button: (event.target as Element).closest("button"), layer: topLayer() };
      if (event.detail === 1) first = press;
      else if (event.detail === 2 && !isMeant(press)) drop(event);
    },
    capture,
  );
  // Beside a dialog that has just opened, the second press would take the focus out of it, and so its keys.
  document.addEventListener(
    "mousedown",
    (event) => {
      if (event.detail === 2 && topLayer() !== first.layer) event.preventDefault();
    },
    capture,
  );
  // A key that is held presses again and again, too.
  document.addEventListener(
    "keydown",
    (event) => {
      const target = event.target as Element;
      if (event.key !== "Enter" || !event.repeat || target.closest(FIELDS_WITH_LINES)) return;
      if (!isRepeated(target.closest("button"))) drop(event);
    },
    capture,
  );

  function isMeant({ button, layer }: Press): boolean {
    if (layer !== first.layer) return false;
    return button || first.button ? isRepeated(button) && isRepeated(first.button) : true;
  }

  function isRepeated(button: Element | null): boolean {
    const told = button?.closest<HTMLElement>("[data-repeated]")?.dataset.repeated;
    if (told !== undefined) return told !== "false";
    return button !== null && !buttonsOfDocument.has(button) && !isMadeHere(button);
  }
}

function drop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
