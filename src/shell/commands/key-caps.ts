import { formatShortcutLabel, getShortcutBinding, SHORTCUTS_CHANGED, type ShortcutId } from "./shortcut-registry.ts";

/** Lets every key cap of the document that names a shortcut show the keys that it has now. */
export function initKeyCaps(): void {
  fillKeyCaps();
  document.addEventListener(SHORTCUTS_CHANGED, fillKeyCaps);
}

function fillKeyCaps(): void {
  for (const cap of document.querySelectorAll<HTMLElement>("[data-shortcut]")) {
    cap.textContent = formatShortcutLabel(getShortcutBinding(cap.dataset.shortcut as ShortcutId));
  }
}
