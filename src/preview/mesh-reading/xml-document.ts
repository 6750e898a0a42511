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
  /<!--[\s\S]*?(?:-->|$)|<\?[\s\S]*?(?:\?>|$)|<!\[CDATA\[([\s\S]*?)(?:\]\]>|$)|<![^>]*(?:>|$)|<\/[^>]*(?:>|$)|<([^\s/<>]+)(?![^\s/>])((?:[^<>"']|"[^"]*"|'[^']*')*)>|([^<]+)/g;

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

  set textContent(text: string) {
    this.childNodes = [textNode(text)];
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

  /** All of them when the name is "*". */
  getElementsByTagName(name: string): XmlElement[] {
    return this.#descendants().filter((element) => name === "*" || element.nodeName === name);
  }

  /** Knows selectors of the form `[name="value"]`. */
  querySelector(selector: string): XmlElement | null {
    const [, name = "", value] = /^\[(\w+)="(.*)"\]$/.exec(selector) ?? [];
    return this.#descendants().find((element) => element.getAttribute(name) === value) ?? null;
  }

  /** In the order of the document. All go into one list: models can have millions. */
  #descendants(found: XmlElement[] = []): XmlElement[] {
    for (const child of this.childNodes) {
      if (!(child instanceof XmlElement)) continue;
      found.push(child);
      child.#descendants(found);
    }
    return found;
  }
}

/** Reads a well-formed document; the elements of one name can be left out. */
export function parseXml(text: string, { without }: { without?: string } = {}): XmlElement {
  const root = new XmlElement("#document");
  const open = [root];
  for (const [piece, data, name, attributes = "", characters] of text.matchAll(PIECES)) {
    const parent = open.at(-1)!;
    const content = data ?? (characters && decodeText(characters));
    if (content !== undefined) parent.childNodes.push(textNode(content));
    else if (piece.startsWith("</")) open.length = Math.max(1, open.length - 1);
    else if (name) {
      const element = new XmlElement(name, readAttributes(attributes));
      if (name !== without) parent.childNodes.push(element);
      if (!attributes.endsWith("/")) open.push(element);
    }
  }
  return root;
}

function textNode(textContent: string): XmlNode {
  return { nodeType: 3, nodeName: "#text", textContent };
}

function readAttributes(text: string): Map<string, string> {
  const pairs = text.matchAll(/(?<![^\s"'])([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g);
  return new Map(Array.from(pairs, ([, name, inDouble, inSingle]) => [name!, decodeText(inDouble ?? inSingle!)]));
}

function decodeText(text: string): string {
  if (!text.includes("&")) return text;
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (whole, hex, decimal, name) => {
    if (name) return NAMED_CHARACTERS[name] ?? whole;
    return String.fromCodePoint(hex ? Number.parseInt(hex, 16) : Number(decimal));
  });
}
