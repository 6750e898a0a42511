import { el } from "../../shared/element.ts";
import type { MakerWorld, Region } from "../makerworld.ts";

type Plugin = Pick<MakerWorld, "_q">;

/** The page's Escape key hides the drawer, too, without telling anybody. */
export function isDrawerShown({ _panel }: Pick<MakerWorld, "_panel">): boolean {
  return _panel?.hidden === false;
}

/** All of these pass over an element that isn't there: work goes on while the drawer is gone. */
export function setHidden(plugin: Plugin, id: string, isHidden: boolean): void {
  const element = plugin._q(id);
  if (element) element.hidden = isHidden;
}

export function setText(plugin: Plugin, id: string, text: string): void {
  const element = plugin._q(id);
  if (element) element.textContent = text;
}

export function readValue(plugin: Plugin, id: string): string {
  return plugin._q<HTMLInputElement>(id)?.value ?? "";
}

export function setValue(plugin: Plugin, id: string, value: string): void {
  const field = plugin._q<HTMLInputElement>(id);
  if (field) field.value = value;
}

type Tone = "plain" | "busy" | "ok" | "error";

/** Fills a status line. What is busy has a turning mark before it. */
export function showStatus(plugin: Plugin, id: string, text: string, tone: Tone = "plain"): void {
  const line = plugin._q(id);
  if (!line) return;
  line.classList.toggle("mwp-ok", tone === "ok");
  line.classList.toggle("mwp-err", tone === "error");
  line.replaceChildren(...(tone === "busy" ? [spinner(), text] : [text]));
}

export function spinner(): HTMLElement {
  return el("span", { className: "mwp-spin", ariaHidden: "true" });
}

const withoutFocus = new WeakSet<HTMLButtonElement>();

/** A button that is disabled loses the focus. It gets it back here, unless the user has gone elsewhere. */
export function setEnabled(button: HTMLButtonElement | null, isEnabled: boolean): void {
  if (!button || button.disabled === !isEnabled) return;
  if (!isEnabled && document.activeElement === button) withoutFocus.add(button);
  button.disabled = !isEnabled;
  if (isEnabled && withoutFocus.delete(button) && document.activeElement === document.body) button.focus();
}

/** How the ids of a region's elements begin in the account bar, and end in the sign-in form. */
export const REGION_IDS: Readonly<Record<Region, string>> = { global: "gl", china: "cn" };

/** One of a few buttons that exclude one another. */
export function markActive(button: HTMLElement | null, isActive: boolean): void {
  button?.classList.toggle("active", isActive);
  if (button) button.ariaPressed = String(isActive);
}
