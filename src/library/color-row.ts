import { el } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { colorLabels } from "./color-labels.ts";

/** A row of the colours that an asset can be marked with, for a menu; the last button takes the mark off. */
export function colorLabelRow(current: string | null | undefined, onChosen: (key: string | null) => void): HTMLElement {
  const title = translate("colorLabel.setTitle");
  const swatches = colorLabels.map(({ key, hex, textKey }) => {
    const swatch = createSwatch(translate(textKey), key === current);
    swatch.style.setProperty("--c", hex);
    swatch.addEventListener("click", () => onChosen(key));
    return swatch;
  });
  const clear = createSwatch(translate("colorLabel.clear"), false);
  clear.classList.add("clear");
  clear.append(icon("x", 14));
  clear.addEventListener("click", () => onChosen(null));
  return el("div", { className: "swatches", role: "group", title, "aria-label": title }, ...swatches, clear);
}

function createSwatch(title: string, isChosen: boolean): HTMLButtonElement {
  const className = isChosen ? "swatch active" : "swatch";
  return el("button", { type: "button", className, title, role: "menuitemradio", "aria-checked": isChosen });
}
