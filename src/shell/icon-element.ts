import { el } from "./element.ts";
import { iconSvg } from "./icons.ts";

/** Drawn once each: a page of cards holds hundreds of them. */
const drawn = new Map<string, HTMLElement>();

/** An icon of the set, in the holder that the page document uses for its own. */
export function icon(name: string, sizePx = 16): HTMLElement {
  const key = `${name} ${sizePx}`;
  const original = drawn.get(key) ?? drawIcon(name, sizePx);
  drawn.set(key, original);
  return original.cloneNode(true) as HTMLElement;
}

function drawIcon(name: string, sizePx: number): HTMLElement {
  const holder = el("i", { "data-icon": name, "data-icon-size": sizePx });
  holder.innerHTML = iconSvg(name, sizePx);
  return holder;
}
