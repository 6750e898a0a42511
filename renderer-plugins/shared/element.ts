/** Makes an element with its properties and children. Texts stay texts, whatever they contain. */
export function el<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  { style = "", ...properties }: Partial<Omit<HTMLElementTagNameMap[Name], "style">> & { style?: string } = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const element = Object.assign(document.createElement(name), properties);
  if (style) element.style.cssText = style;
  element.append(...children);
  return element;
}
