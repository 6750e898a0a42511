/** Whether an element is on the screen as far as styles say; one that is just fading in counts. */
export function isShown(element: Element): boolean {
  return !element.closest("[hidden]") && element.checkVisibility({ visibilityProperty: true });
}
