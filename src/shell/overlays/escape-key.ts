/** Has Escape close what lies on top. What lies below it, such as the details, doesn't get the key then. */
export function closeByEscape(element: HTMLElement | null, close: () => unknown, isOpen = () => true): void {
  element?.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.defaultPrevented || event.isComposing || !isOpen()) return;
    event.preventDefault();
    close();
  });
}
