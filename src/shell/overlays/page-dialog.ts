import { releaseFocus, trapFocus } from "./a11y.ts";
import { topLayer } from "./layers.ts";

interface PageDialogOptions {
  onClose?: () => void;
  /** Has the browser ask before the page is left while something that was typed here isn't saved. */
  asksBeforeLeaving?: boolean;
  /** Asked before Escape or a click beside the dialog, which happen by mistake, take away what was typed here. */
  mayLoseEdits?: () => Promise<boolean>;
}

/**
 * A dialog of the page document: it keeps the focus while it is open, and closes by Escape or a click beside it. A
 * backdrop with the class `layer` shows while it has the class `open`, any other while it isn't hidden.
 */
export function createPageDialog(
  overlay: HTMLElement,
  { onClose = () => {}, asksBeforeLeaving = false, mayLoseEdits }: PageDialogOptions = {},
) {
  const isLayer = overlay.classList.contains("layer");
  const box = overlay.querySelector<HTMLElement>('[role="dialog"]');
  if (box) box.tabIndex = -1; // a click on its text then keeps the focus inside, and so the keys
  // A press that began in the box, such as marking a text, is no click on the backdrop, wherever it ends.
  let beganInBox = false;
  let openings = 0;
  let hasEdits = false;
  overlay.addEventListener("pointerdown", ({ target }) => {
    beganInBox = target !== overlay;
  });
  overlay.addEventListener("click", ({ target }) => {
    if (target === overlay && !beganInBox) void leave();
  });
  overlay.addEventListener("keydown", closeByEscape);
  // A control that is disabled or taken away while it has the focus leaves it to the page, and all keys with it.
  document.addEventListener("keydown", (event) => {
    if (document.activeElement !== document.body || !isOpen() || !overlay.contains(topLayer())) return;
    box?.focus();
    closeByEscape(event);
  });
  overlay.addEventListener("input", () => {
    hasEdits = true;
  });
  if (asksBeforeLeaving) {
    window.addEventListener("beforeunload", (event) => {
      if (hasEdits && isOpen()) event.preventDefault();
    });
  }
  return { open, close, isOpen, closeLater };

  /**
   * For after a request: gives what closes the dialog. It answers false when the user has closed it before; by then it may
   * have been opened anew, and stays.
   */
  function closeLater(): () => boolean {
    const opening = openings;
    return () => {
      const isStillOpen = isOpen() && opening === openings;
      if (isStillOpen) close();
      return isStillOpen;
    };
  }

  function open(firstControl?: HTMLElement | null): void {
    openings += 1;
    hasEdits = false;
    show(true);
    trapFocus(overlay);
    firstControl?.focus();
  }

  function closeByEscape(event: KeyboardEvent): void {
    if (event.key !== "Escape" || event.defaultPrevented || event.isComposing) return;
    event.preventDefault();
    void leave();
  }

  async function leave(): Promise<void> {
    if (mayLoseEdits && hasEdits && !(await mayLoseEdits())) return;
    close();
  }

  function close(): void {
    if (!isOpen()) return;
    releaseFocus(overlay);
    show(false);
    onClose();
  }

  function isOpen(): boolean {
    return isLayer ? overlay.classList.contains("open") : !overlay.hidden;
  }

  function show(isShown: boolean): void {
    if (!isLayer) {
      overlay.hidden = !isShown;
      return;
    }
    overlay.classList.toggle("open", isShown);
    if (isShown) overlay.removeAttribute("aria-hidden");
    else overlay.setAttribute("aria-hidden", "true");
  }
}

/**
 * Does what a button is there for; until that is done, a second click can't do it again. What takes long has a text that
 * the button shows meanwhile.
 */
export async function disableDuring(
  button: HTMLButtonElement,
  work: () => Promise<unknown>,
  progressText?: string,
): Promise<void> {
  const enable = disableForNow(button);
  const label = [...button.childNodes];
  if (progressText) button.textContent = progressText;
  try {
    await work();
  } finally {
    if (progressText) button.replaceChildren(...label);
    enable();
  }
}

/** Gives the way to enable the button again, and with it the focus that it loses meanwhile. */
export function disableForNow(button: HTMLButtonElement): () => void {
  const hadFocus = document.activeElement === button;
  button.disabled = true;
  return () => {
    button.disabled = false;
    if (hadFocus && document.activeElement === document.body) button.focus();
  };
}
