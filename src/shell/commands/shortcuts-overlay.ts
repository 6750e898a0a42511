import { byId } from "../element.ts";
import { createPageDialog } from "../overlays/page-dialog.ts";

let dialog: ReturnType<typeof createPageDialog> | null = null;

/** Binds the panel that lists the page's keys. */
export function initShortcutsOverlay(): void {
  const overlay = byId("shortcuts-overlay");
  if (!overlay) return;
  dialog = createPageDialog(overlay);
  byId("shortcuts-close-btn")?.addEventListener("click", closeShortcutsOverlay);
  byId("shortcuts-customize-link")?.addEventListener("click", () => {
    closeShortcutsOverlay();
    void window.openSettingsWindow?.("shortcuts");
  });
}

export function openShortcutsOverlay(): void {
  dialog?.open();
}

export function closeShortcutsOverlay(): void {
  dialog?.close();
}
