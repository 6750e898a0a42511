import { isNumberField } from "./decimal-comma.ts";

/** The wheel scrolls, also over the number field that is being typed in: browsers would count its price up or down. */
export function scrollPastNumbers(): void {
  let held: HTMLInputElement | null = null;
  const keepNumber = ({ target: field }: Event) => {
    if (!isNumberField(field) || field.readOnly) return;
    letGo();
    held = field;
    field.readOnly = true; // it keeps the focus: the page would take the next digit for a rating of the selected asset
    setTimeout(letGo);
  };
  const letGo = () => {
    if (held) held.readOnly = false;
    held = null;
  };
  document.addEventListener("wheel", keepNumber, { passive: true });
  document.addEventListener("keydown", letGo, { capture: true }); // while the wheel turns, a timer comes too late for a digit
}
