import { desktopBridge } from "../shell/desktop-bridge.ts";
import { byId } from "../shell/element.ts";
import { type TextKey, translate } from "../shell/i18n.ts";
import { hideBrowserViewForDialog } from "../shell/overlays/browser-workspace-visibility.ts";
import { createPageDialog } from "../shell/overlays/page-dialog.ts";

/** Every category that has a name; those with a pane in the document can be opened. */
export type SettingsCategory = CategoryOf<TextKey>;
type CategoryOf<Key> = Key extends `settingsWindow.cat.${infer Category}` ? Category : never;

/** Fired on the document whenever a category is selected, with it in the detail `cat`. */
const CATEGORY_CHANGED = "sw:category-changed";
const FIRST_CATEGORY: SettingsCategory = "agent";

let dialog: ReturnType<typeof createPageDialog> | null = null;
let announceOpening = () => {};

export function initSettingsWindow({ onOpen = () => {} } = {}): void {
  announceOpening = onOpen;
  const overlay = byId("settings-window");
  if (!overlay) return;
  dialog = createPageDialog(overlay);
  byId("sw-close-btn")?.addEventListener("click", closeSettingsWindow);
  overlay.addEventListener("click", ({ target }) => {
    // In the desktop's window, what a link opens appears behind this dialog.
    if (desktopBridge()?.browserWorkspace && (target as Element).closest('a[target="_blank"]')) closeSettingsWindow();
  });
  overlay.querySelector(".sw-nav")?.addEventListener("click", ({ target }) => {
    const item = (target as Element).closest<HTMLElement>(".sw-nav-item");
    if (item) selectSettingsCategory(item.dataset.cat as SettingsCategory);
  });
}

export async function openSettingsWindow(category: SettingsCategory = FIRST_CATEGORY): Promise<void> {
  if (!(await hideBrowserViewForDialog())) return;
  dialog?.open(parts(".sw-nav-item").find(({ dataset }) => dataset.cat === category));
  announceOpening();
  selectSettingsCategory(category);
}

export function closeSettingsWindow(): void {
  dialog?.close();
}

export function selectSettingsCategory(category: SettingsCategory): void {
  for (const item of parts(".sw-nav-item")) {
    const isSelected = item.dataset.cat === category;
    item.classList.toggle("active", isSelected);
    item.setAttribute("aria-current", String(isSelected));
  }
  for (const pane of parts(".sw-pane")) pane.hidden = pane.dataset.cat !== category;
  const title = byId("sw-content-title");
  if (title) {
    const textKey = `settingsWindow.cat.${category}` as const;
    title.dataset.i18n = textKey; // the language can be changed right here
    title.textContent = translate(textKey);
  }
  document.dispatchEvent(new CustomEvent(CATEGORY_CHANGED, { detail: { cat: category } }));
}

/** Calls back whenever a category is selected, so that its pane can be drawn. */
export function onCategorySelected(category: SettingsCategory, draw: () => void): void {
  document.addEventListener(CATEGORY_CHANGED, (event) => {
    if ((event as CustomEvent<{ cat: SettingsCategory }>).detail.cat === category) draw();
  });
}

function parts(selector: string): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>(`#settings-window ${selector}`)];
}

declare global {
  interface Window {
    openSettingsWindow?: typeof openSettingsWindow;
  }
}
window.openSettingsWindow = openSettingsWindow;
