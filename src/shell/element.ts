type ElementName = keyof HTMLElementTagNameMap;
type Child = Node | string | number | null | undefined | false;

/** Properties by their DOM names; names with a hyphen, and `role`, become attributes. */
type ElementProperties<Name extends ElementName> = Partial<
  Omit<HTMLElementTagNameMap[Name], "style" | "dataset" | "role" | "children">
> & {
  style?: string;
  role?: string;
  [attribute: `${"data" | "aria"}-${string}`]: string | number | boolean;
};

const madeButtons = new WeakSet<Element>();

/** Makes an element with its properties and children. Texts stay texts, whatever they contain. */
export function el<Name extends ElementName>(
  name: Name,
  properties: ElementProperties<Name> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Name] {
  const element = document.createElement(name);
  if (name === "button") madeButtons.add(element);
  for (const [key, value] of Object.entries(properties)) {
    if (value === undefined) continue;
    if (key.includes("-") || key === "role" || key === "style") element.setAttribute(key, String(value));
    else Object.assign(element, { [key]: value });
  }
  element.append(...children.filter(isShown).map((child) => (typeof child === "number" ? String(child) : child)));
  return element;
}

/** Plug-ins put buttons of their own into the page. */
export function isMadeHere(button: Element): boolean {
  return madeButtons.has(button);
}

/** An element that the page document is known to have. */
export function byId<Kind extends HTMLElement = HTMLElement>(id: string): Kind | null {
  return document.getElementById(id) as Kind | null;
}

/** Shows or hides such an element; a page without it goes on. */
export function setHidden(id: string, isHidden: boolean): void {
  const element = byId(id);
  if (element) element.hidden = isHidden;
}

export function setText(id: string, text: string): void {
  const element = byId(id);
  if (element) element.textContent = text;
}

function isShown(child: Child): child is Node | string | number {
  return child !== null && child !== undefined && child !== false;
}
