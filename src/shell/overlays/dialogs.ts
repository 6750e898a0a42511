import { oneAtATime } from "../../../common/one-at-a-time.ts";
import { el } from "../element.ts";
import { translate } from "../i18n.ts";
import { releaseFocus, trapFocus } from "./a11y.ts";
import { hideBrowserViewForDialog } from "./browser-workspace-visibility.ts";

interface DialogOptions {
  title?: string;
  confirmText?: string;
  cancelText?: string;
}

/** Asks the user to confirm something; false also when the question can't be shown. */
export function confirmDialog(message: string, options: DialogOptions & { danger?: boolean } = {}): Promise<boolean> {
  return ask<boolean>({ message, options, declined: false, accepted: () => true });
}

/** Asks the user for a text; null when that is cancelled. */
export function promptDialog(
  message: string,
  options: DialogOptions & { defaultValue?: string; placeholder?: string } = {},
): Promise<string | null> {
  const { defaultValue = "", placeholder = "" } = options;
  const input = el("input", {
    className: "field",
    type: "text",
    autocomplete: "off",
    value: defaultValue,
    placeholder,
  });
  input.setAttribute("aria-labelledby", "dlg-message");
  return ask<string | null>({ message, options, input, declined: null, accepted: () => input.value });
}

interface Question<Answer> {
  message: string;
  options: DialogOptions & { danger?: boolean };
  input?: HTMLInputElement;
  declined: Answer;
  accepted: () => Answer;
}

/** All questions share one box, so each waits until the one before it is answered. */
const inTurn = oneAtATime();

function ask<Answer>(question: Question<Answer>): Promise<Answer> {
  return inTurn(() => answerTo(question));
}

async function answerTo<Answer>(question: Question<Answer>): Promise<Answer> {
  if (!(await hideBrowserViewForDialog())) return question.declined;
  const { overlay, box } = dialogElements();
  const { cancel, confirm } = fillBox(box, question);
  overlay.hidden = false;
  trapFocus(overlay);
  question.input?.focus();
  question.input?.select();

  return new Promise((resolve) => {
    const listening = new AbortController();
    const { signal } = listening;
    const end = (answer: Answer) => {
      listening.abort();
      releaseFocus(overlay);
      overlay.hidden = true;
      resolve(answer);
    };
    const decline = () => end(question.declined);
    const accept = () => end(question.accepted());

    cancel.addEventListener("click", decline, { signal });
    confirm.addEventListener("click", accept, { signal });
    overlay.addEventListener("keydown", (event) => useKey(event, { decline, accept: question.input && accept }), {
      signal,
    });
    // A press that began in the box, such as marking a text, is no click on the backdrop, wherever it ends.
    let beganInBox = false;
    overlay.addEventListener("pointerdown", ({ target }) => (beganInBox = target !== overlay), { signal });
    overlay.addEventListener("click", ({ target }) => target === overlay && !beganInBox && decline(), { signal });
  });
}

function useKey(event: KeyboardEvent, keys: { decline: () => void; accept?: () => void }): void {
  if (event.isComposing) return; // Enter and Escape then belong to the input method
  const action = event.key === "Escape" ? keys.decline : event.key === "Enter" ? keys.accept : undefined;
  if (!action) return;
  event.preventDefault();
  action();
}

function fillBox(box: HTMLElement, { message, options, input }: Question<unknown>) {
  const { title, danger, cancelText, confirmText } = options;
  const cancel = el(
    "button",
    { type: "button", className: "btn btn-cancel" },
    cancelText || translate("common.cancel"),
  );
  const confirm = el(
    "button",
    { type: "button", className: `btn btn-confirm ${danger ? "btn-danger" : "btn-primary"}` },
    confirmText || translate("common.confirm"),
  );
  box.setAttribute("aria-labelledby", title ? "dlg-title" : "dlg-message");
  box.replaceChildren(
    ...(title ? [el("h2", { id: "dlg-title" }, title)] : []),
    el("p", { id: "dlg-message" }, message),
    ...(input ? [input] : []),
    el("div", { className: "dialog-foot" }, cancel, confirm),
  );
  return { cancel, confirm };
}

let elements: { overlay: HTMLElement; box: HTMLElement } | null = null;

function dialogElements() {
  elements ??= createDialogElements();
  if (!elements.overlay.isConnected) document.body.append(elements.overlay);
  return elements;
}

function createDialogElements() {
  // With a tab index, a click on its text keeps the focus in the box, and so Escape too.
  const box = el("div", {
    id: "dlg-box",
    className: "dialog small-dialog",
    role: "dialog",
    "aria-modal": true,
    "aria-describedby": "dlg-message",
    tabIndex: -1,
  });
  return { overlay: el("div", { id: "dlg-overlay", className: "overlay", hidden: true }, box), box };
}
