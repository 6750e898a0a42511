import { el } from "./element.ts";
import { icon } from "./icon-element.ts";
import { isIconName } from "./icons.ts";

const SVG = "http://www.w3.org/2000/svg";
const SIZE_PX = "16";
/** All that a drawing is made of. What could run, load or link anything isn't among it. */
const ELEMENTS = new Set(["svg", "g", "path", "circle", "ellipse", "line", "polyline", "polygon", "rect"]);
const ATTRIBUTES = new Set(
  "viewBox d cx cy r rx ry x y x1 y1 x2 y2 width height points transform opacity fill fill-rule clip-rule fill-opacity stroke stroke-width stroke-opacity stroke-linecap stroke-linejoin stroke-miterlimit stroke-dasharray stroke-dashoffset".split(
    " ",
  ),
);

/** The icon that a plug-in names or draws; what is neither a name nor a drawing stands there as a text. */
export function pluginIcon(given: string): HTMLElement {
  if (isIconName(given)) return icon(given);
  const drawing = readDrawing(given);
  if (!drawing) return el("i", { className: "text-icon", "aria-hidden": true }, given);
  for (const side of ["width", "height"]) drawing.setAttribute(side, SIZE_PX);
  drawing.setAttribute("class", "icon");
  return el("i", { "aria-hidden": true }, drawing);
}

function readDrawing(markup: string): Element | null {
  const { body } = new DOMParser().parseFromString(markup, "text/html"); // runs and loads nothing
  const [root, ...others] = body.childNodes;
  return root?.nodeName.toLowerCase() === "svg" && others.length === 0 ? copyDrawing(root as Element) : null;
}

function copyDrawing(source: Element): Element {
  const copy = document.createElementNS(SVG, source.localName);
  for (const { name, value } of source.attributes) {
    // An address in a value, such as a fill, would be loaded.
    if (ATTRIBUTES.has(name) && !/url|[\\]/i.test(value)) copy.setAttribute(name, value);
  }
  copy.append(...[...source.children].filter(({ localName }) => ELEMENTS.has(localName)).map(copyDrawing));
  return copy;
}
