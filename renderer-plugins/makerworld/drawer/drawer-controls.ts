import { el } from "../../shared/element.ts";

interface ButtonOptions {
  /** An icon's name for people who don't see it. */
  label?: string;
  className?: string;
  hidden?: boolean;
}

export function createButton(
  id: string,
  text: string,
  onclick: (() => unknown) | null,
  { label, className = "btn", hidden = false }: ButtonOptions = {},
): HTMLButtonElement {
  const button = el("button", { type: "button", id, className, onclick, hidden }, text);
  if (label) button.ariaLabel = label;
  return button;
}

/** A field whose placeholder also names it. `submit` is for the Enter key. */
export function createField(id: string, placeholder: string, submit?: () => unknown): HTMLInputElement {
  const input = el("input", { id, className: "field", type: "text", placeholder, ariaLabel: placeholder });
  Object.assign(input, { autocomplete: "off", spellcheck: false });
  input.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.isComposing || !submit) return;
    event.preventDefault();
    submit();
  });
  return input;
}

/** One of a few, side by side. */
export function createChoice(...buttons: HTMLButtonElement[]): HTMLElement {
  return el("div", { className: "segment", role: "group" }, ...buttons);
}

export function createStatusLine(id: string): HTMLElement {
  return el("p", { id, className: "mwp-status", role: "status" });
}

export function createRow(...content: (Node | string)[]): HTMLElement {
  return el("div", { className: "mwp-row" }, ...content);
}

/** What can be done, at the right end. */
export function createActions(...buttons: HTMLButtonElement[]): HTMLElement {
  return el("div", { className: "mwp-actions" }, ...buttons);
}
