/*
 * Shows a yes-or-no question as a modal layer inside the drawer and gives the answer as a promise.
 * Both buttons, Escape and a click beside the box end in `answer`, which removes the layer,
 * restores the focus and resolves.
 */
import { el } from "../../shared/element.ts";
import { keepTabInside, onClickBeside } from "../../shared/modal-layer.ts";

interface Question {
  message: string;
  /** What the two buttons say. */
  cancel: string;
  confirm: string;
}

/** Asks over the drawer. Escape and a click beside the question mean no. */
export function askForConfirmation(drawer: HTMLElement, { message, cancel, confirm }: Question): Promise<boolean> {
  // Remembered before the question takes the focus, so that `answer` can give it back.
  const focusedBefore = document.activeElement as HTMLElement | null;
  return new Promise((resolve) => {
    const text = el("p", { id: "mwp-question" }, message);
    const cancelButton = el("button", { type: "button", className: "btn", onclick: () => answer(false) }, cancel);
    const confirmButton = el(
      "button",
      { type: "button", className: "btn btn-danger", onclick: () => answer(true) },
      confirm,
    );
    const box = el(
      "div",
      { className: "dialog small-dialog", role: "dialog", ariaModal: "true", tabIndex: -1 },
      text,
      el("div", { className: "dialog-foot" }, cancelButton, confirmButton),
    );
    box.setAttribute("aria-labelledby", text.id);
    const overlay = el("div", { className: "overlay" }, box);
    onClickBeside(overlay, () => answer(false));
    overlay.addEventListener("keydown", (event) => {
      if (event.key !== "Escape") return;
      event.preventDefault(); // else the page would close the drawer, too
      answer(false);
    });
    keepTabInside(overlay);
    drawer.append(overlay);
    // The focus starts on the button for no, so pressing Enter at once doesn't confirm.
    cancelButton.focus();

    function answer(isConfirmed: boolean): void {
      // Removed first, so the focus returns to an element that is no longer covered.
      overlay.remove();
      focusedBefore?.focus();
      resolve(isConfirmed);
    }
  });
}
