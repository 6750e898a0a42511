import { setEnabled } from "./drawer-elements.ts";

/** What a button that started something tells of it. An icon beside its text stays. */
export function showOn(button: HTMLButtonElement | null | undefined, text: string, state?: "disabled"): void {
  if (!button) return;
  (button.querySelector(".cut") ?? button).textContent = text;
  setEnabled(button, state !== "disabled");
}
