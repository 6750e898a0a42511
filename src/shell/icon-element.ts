import { el } from "./element.ts";
import { iconSvg } from "./icons.ts";

/** An icon of the set, in the holder that the page document uses for its own. */
export function icon(name: string, sizePx = 16): HTMLElement {
  const holder = el("i", { "data-icon": name, "data-icon-size": sizePx });
  holder.innerHTML = iconSvg(name, sizePx);
  return holder;
}
