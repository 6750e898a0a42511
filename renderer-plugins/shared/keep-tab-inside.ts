/**
 * Has Tab go round among the controls of a layer. The layer itself has the focus after a click beside them: with a tab
 * index of -1 it keeps it from the page below.
 */
export function keepTabInside(layer: HTMLElement, first: HTMLElement | undefined, last: HTMLElement): void {
  layer.tabIndex = -1;
  layer.addEventListener("keydown", (event) => {
    if (event.key !== "Tab") return;
    const focused = document.activeElement;
    const target = event.shiftKey ? (focused === first || focused === layer) && last : focused === last && first;
    if (!target) return;
    event.preventDefault();
    target.focus();
  });
}
