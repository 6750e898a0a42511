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
  /** What the press before this one has clicked: nothing when that was disabled, or replaced before the release. */
  let first: Press | null = null;
  let clicked: Press | null = null;
  const capture = { capture: true };

  document.addEventListener(
    "pointerdown",
    () => {
      first = clicked;
      clicked = null;
    },
    capture,
  );
  document.addEventListener(
    "click",
    (event) => {
      clicked = { button: (event.target as Element).closest("button"), layer: topLayer() };
      if (event.detail === 2 && first && !isMeant(first, clicked)) drop(event);
    },
    capture,
  );
  // Beside a dialog that has just opened, the second press would take the focus out of it, and so its keys.
  document.addEventListener(
    "mousedown",
    (event) => {
      if (event.detail === 2 && first && topLayer() !== first.layer) event.preventDefault();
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

  function isMeant(former: Press, { button, layer }: Press): boolean {
    if (layer !== former.layer) return false;
    return button || former.button ? isRepeated(button) && isRepeated(former.button) : true;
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
