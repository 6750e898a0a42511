/** The part of a page's XML documents that mesh loaders use: workers have none of their own. */
interface XmlNode {
  /** 1: an element, 3: a text. */
  nodeType: 1 | 3;
  nodeName: string;
  textContent: string;
}

const NAMED_CHARACTERS: Readonly<Record<string, string>> = { lt: "<", gt: ">", amp: "&", quot: '"', apos: "'" };

/** Comments, declarations and CDATA are told from tags by their first letters. */
const PIECES =
  /<!--[\s\S]*?-->|<\?[\s\S]*?\?>|<!\[CDATA\[([\s\S]*?)\]\]>|<![^>]*>|<\/[^>]*>|<([^\s/>]+)((?:[^>"']|"[^"]*"|'[^']*')*)>|([^<]+)/g;

export class XmlElement implements XmlNode {
  readonly nodeType = 1;
  nodeName: string;
  childNodes: (XmlElement | XmlNode)[] = [];
  readonly #attributes: Map<string, string>;

  constructor(nodeName: string, attributes: Map<string, string> = new Map()) {
    this.nodeName = nodeName;
    this.#attributes = attributes;
  }

  get textContent(): string {
    return this.childNodes.map((child) => child.textContent).join("");
  }

  getAttribute(name: string): string | null {
    return this.#attributes.get(name) ?? null;
  }

  setAttribute(name: string, value: string): void {
    this.#attributes.set(name, value);
  }

  hasAttribute(name: string): boolean {
    return this.#attributes.has(name);
  }

  getElementsByTagName(name: string): XmlElement[] {
    return this.#descendants().filter((element) => element.nodeName === name);
  }

  /** Knows selectors of the form `[name="value"]`. */
  querySelector(selector: string): XmlElement | null {
    const [, name = "", value] = /^\[(\w+)="(.*)"\]$/.exec(selector) ?? [];
    return this.#descendants().find((element) => element.getAttribute(name) === value) ?? null;
  }

  #descendants(): XmlElement[] {
    return this.childNodes.flatMap((child) => (child instanceof XmlElement ? [child, ...child.#descendants()] : []));
  }
}

/** Reads a well-formed document; the elements of one name can be left out. */
export function parseXml(text: string, { without }: { without?: string } = {}): XmlElement {
  const root = new XmlElement("#document");
  const open = [root];
  for (const [piece, data, name, attributes = "", characters] of text.matchAll(PIECES)) {
    const parent = open.at(-1)!;
    const content = data ?? (characters && withPoints(decodeText(characters)));
    if (content !== undefined) parent.childNodes.push({ nodeType: 3, nodeName: "#text", textContent: content });
    else if (piece.startsWith("</")) open.length = Math.max(1, open.length - 1);
    else if (name) {
      const element = new XmlElement(name, readAttributes(attributes));
      if (name !== without) parent.childNodes.push(element);
      if (!attributes.endsWith("/")) open.push(element);
    }
  }
  return root;
}

export function textElement(nodeName: string, textContent: string): XmlElement {
  const element = new XmlElement(nodeName);
  element.childNodes = [{ nodeType: 3, nodeName: "#text", textContent }];
  return element;
}

/** Some programs write numbers with decimal commas. */
function withPoints(text: string): string {
  return text.includes(",") && /^[\s\d.,eE+-]*$/.test(text) ? text.replaceAll(",", ".") : text;
}

function readAttributes(text: string): Map<string, string> {
  const pairs = text.matchAll(/([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g);
  return new Map(Array.from(pairs, ([, name, inDouble, inSingle]) => [name!, decodeText(inDouble ?? inSingle!)]));
}

function decodeText(text: string): string {
  if (!text.includes("&")) return text;
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (whole, hex, decimal, name) => {
    if (name) return NAMED_CHARACTERS[name] ?? whole;
    return String.fromCodePoint(hex ? Number.parseInt(hex, 16) : Number(decimal));
  });
}
