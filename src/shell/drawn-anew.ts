const successors = new WeakMap<Node, HTMLElement>();

/** Puts an element in the place of an older one, where a focus that is given back later will find it. */
export function drawAnew(old: HTMLElement, fresh: HTMLElement): void {
  successors.set(old, fresh);
  old.replaceWith(fresh);
}

/** The element itself, or what stands in its place since it was drawn anew. */
export function standsNow(element: HTMLElement): HTMLElement {
  const former = element.getRootNode();
  const fresh = successors.get(former);
  return fresh ? standsNow(partsOf(fresh)[partsOf(former as HTMLElement).indexOf(element)] ?? fresh) : element;
}

export function partsOf(element: HTMLElement | null): HTMLElement[] {
  return element ? [element, ...element.querySelectorAll<HTMLElement>("*")] : [];
}
