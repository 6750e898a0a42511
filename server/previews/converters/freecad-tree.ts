import { getAttr, tagPattern, unescapeXml } from "../../formats/xml-scan.ts";

interface Element {
  name: string;
  content: string;
}

const BODY = "PartDesign::Body";

/**
 * The files of the shapes that a FreeCAD document shows. It also keeps every step of their making: those are hidden, or
 * belong to a body, which is what comes of them.
 */
export function listShownShapes(documentXml: string, viewXml: string): string[] {
  const objects = listElements(documentXml, "Object");
  const bodies = new Set(
    [...documentXml.matchAll(tagPattern("Object"))]
      .filter(([, attributes]) => getAttr(attributes!, "type") === BODY)
      .map(([, attributes]) => getAttr(attributes!, "name")),
  );
  const steps = objects
    .filter(({ name }) => bodies.has(name))
    .flatMap((body) => listValues(body, "Group", "Link", "value"));
  const hidden = listElements(viewXml, "ViewProvider")
    .filter((view) => listValues(view, "Visibility", "Bool", "value")[0] === "false")
    .map(({ name }) => name);
  const left = new Set([...steps, ...hidden]);
  return objects.filter(({ name }) => !left.has(name)).flatMap((object) => listValues(object, "Shape", "Part", "file"));
}

/** The elements of that name that have a content; in both documents they don't lie in one another. */
function listElements(xml: string, element: string): Element[] {
  const elements: Element[] = [];
  const startTag = tagPattern(element);
  for (let tag = startTag.exec(xml); tag; tag = startTag.exec(xml)) {
    if (tag[1]!.endsWith("/")) continue;
    const end = xml.indexOf(`</${element}>`, startTag.lastIndex);
    if (end < 0) break;
    elements.push({ name: getAttr(tag[1]!, "name") ?? "", content: xml.slice(startTag.lastIndex, end) });
    startTag.lastIndex = end;
  }
  return elements;
}

/** An attribute of all tags of a kind within one property of an object. */
function listValues({ content }: Element, property: string, tag: string, attribute: string): string[] {
  const found = listElements(content, "Property").find(({ name }) => name === property);
  return [...(found?.content ?? "").matchAll(tagPattern(tag))].flatMap(([, attributes]) => {
    const value = getAttr(attributes!, attribute);
    return value ? [unescapeXml(value)] : [];
  });
}
