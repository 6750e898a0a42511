import { parseXml, XmlElement } from "./xml-document.ts";

/** What gives a model its shape and place. */
const NUMBER_LISTS = new Set(["float_array", "matrix", "translate", "rotate", "scale", "bind_shape_matrix"]);

/** Reads a COLLADA document, with that which only some programs write brought into the form that the loader knows. */
export function parseCollada(text: string): XmlElement {
  // Without pictures the loader doesn't go and look for them.
  const document = parseXml(text, { without: "library_images" });
  for (const [index, element] of document.getElementsByTagName("*").entries()) {
    if (NUMBER_LISTS.has(element.nodeName)) writeDecimalPoints(element);
    else if (element.nodeName === "polygons") listPolygons(element);
    // The loader finds nodes by their ids alone. One with a blank is nobody else's.
    else if (element.nodeName === "node" && !element.getAttribute("id")) element.setAttribute("id", `node ${index}`);
  }
  return document;
}

/** Decimal commas become points. Where two such signs stand in one number, they mean something else. */
function writeDecimalPoints(numbers: XmlElement): void {
  const text = numbers.textContent;
  if (text.includes(",") && !/[.,]\d*[.,]/.test(text)) numbers.textContent = text.replaceAll(",", ".");
}

/**
 * Of polygons with an element each, the loader sees the last one only; of a list it sees all. A hole follows its face there,
 * with a negative number of corners.
 */
function listPolygons(polygons: XmlElement): void {
  const children = elementsIn(polygons);
  const inputs = children.filter(({ nodeName }) => nodeName === "input");
  const numbersPerCorner = 1 + Math.max(0, ...inputs.map((input) => Number(input.getAttribute("offset"))));
  const rings = children
    .flatMap((child) => (child.nodeName === "ph" ? elementsIn(child) : child))
    .filter(({ nodeName }) => nodeName === "p" || nodeName === "h");
  const texts = rings.map(({ textContent }) => textContent.trim());
  const cornerCounts = texts.map((text, index) => {
    const corners = text.split(/\s+/).length / numbersPerCorner;
    return rings[index]!.nodeName === "h" ? -corners : corners;
  });
  polygons.nodeName = "polylist";
  polygons.setAttribute("count", String(texts.length));
  polygons.childNodes = [...inputs, listOf("vcount", cornerCounts), listOf("p", texts)];
}

function elementsIn(parent: XmlElement): XmlElement[] {
  return parent.childNodes.filter((child) => child instanceof XmlElement);
}

function listOf(nodeName: string, values: readonly unknown[]): XmlElement {
  const element = new XmlElement(nodeName);
  element.textContent = values.join(" ");
  return element;
}
