/** Lets the head of every group in the sidebar fold it. */
export function bindSidebarGroups(toggle: (group: string, event: MouseEvent) => void): void {
  for (const head of document.querySelectorAll<HTMLElement>("[data-sbgroup]")) {
    const group = head.dataset.sbgroup;
    if (group) head.addEventListener("click", (event) => toggle(group, event));
  }
}
