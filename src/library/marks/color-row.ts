import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { colorLabels } from "./color-labels.ts";

/** A row of the colours that an asset can be marked with, for a menu; the last button takes the mark off. */
export function colorLabelRow(current: string | null | undefined, onChosen: (key: string | null) => void): HTMLElement {
  const title = translate("colorLabel.setTitle");
  const swatches = colorSwatches(onChosen);
  for (const { key, button } of swatches) {
    const isChosen = key !== null && key === current;
    button.classList.toggle("active", isChosen);
    button.setAttribute("role", "menuitemradio");
    button.setAttribute("aria-checked", String(isChosen));
  }
  return el(
    "div",
    { className: "swatches", role: "group", title, "aria-label": title },
    ...swatches.map(({ button }) => button),
  );
}

/** A button for each colour, and a last one, with the key null, for none. */
export function colorSwatches(
  onChosen: (key: string | null) => void,
): { key: string | null; button: HTMLButtonElement }[] {
  const colors = colorLabels.map(({ key, hex, textKey }) => {
    const button = el("button", {
      type: "button",
      className: "swatch",
      title: translate(textKey),
      style: `--c:${hex}`,
    });
    return { key, button };
  });
  const title = translate("colorLabel.clear");
  const clear = el("button", { type: "button", className: "swatch clear", title }, icon("x"));
  const swatches = [...colors, { key: null, button: clear }];
  for (const { key, button } of swatches) button.addEventListener("click", () => onChosen(key));
  return swatches;
}
