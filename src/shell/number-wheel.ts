import { isNumberField } from "./decimal-comma.ts";

/** The wheel scrolls, also over the number field that was typed in last: browsers would count its price up or down. */
export function scrollPastNumbers(): void {
  const blurNumber = ({ target }: Event) => isNumberField(target) && target.blur(); // only a focused one counts
  document.addEventListener("wheel", blurNumber, { passive: true });
}
