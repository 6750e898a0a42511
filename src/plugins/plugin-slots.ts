/*
 * Draws the buttons that plug-ins have put in the page's UI registry into two slots of the page.
 * Events on the document set off the drawing, which reads the registry afresh and replaces the
 * whole content of a slot, so no button is ever updated in place. The asset last announced is kept
 * here: it decides which detail actions are shown and is what they are run with.
 */
import type { Asset } from "../shell/assets/library-records.ts";
import { desktopBridge } from "../shell/desktop-bridge.ts";
import { errorMessage } from "../shell/display-values.ts";
import { byId, el } from "../shell/element.ts";
import { onLanguageChanged, translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { pluginIcon } from "../shell/plugin-icon.ts";
import { showToast } from "../shell/toast.ts";
import type { DetailAction, ToolbarButton } from "./page-entries.ts";

/** The asset in the detail panel. */
let shownAsset: Asset | null = null;

/** Keeps the buttons of plug-ins up to date, in the browser's bar and in the head of the detail panel. */
export function initPluginSlots(): void {
  document.addEventListener("qv:ui-updated", renderToolbarSlot);

  document.addEventListener("qv:detail-model-changed", (event) => {
    // An event without a detail or a model clears the asset, so that no action is run with one
    // that is gone.
    shownAsset = (event as CustomEvent<{ model?: Asset } | null>).detail?.model ?? null;
    renderDetailSlot();
  });
  document.addEventListener("qv:detail-actions-changed", renderDetailSlot);

  // Plug-ins hear of a new language after us, and only then change their labels.
  onLanguageChanged(() => queueMicrotask(renderToolbarSlot));
  onLanguageChanged(() => queueMicrotask(renderDetailSlot));
}

function renderToolbarSlot(): void {
  // The desktop draws the browser itself, and nothing of plug-ins in there.
  const buttons = desktopBridge()?.browserWorkspace ? [] : (window.__qvUIRegistry?.toolbarButtons ?? []);
  // An empty list still goes through here, which takes away the buttons drawn earlier.
  byId("plugin-toolbar-slot")?.replaceChildren(...buttons.map(createToolbarButton));
}

function renderDetailSlot(): void {
  const actions = window.__qvUIRegistry?.detailActions ?? [];
  byId("plugin-detail-actions-slot")?.replaceChildren(...actions.filter(isVisible).map(createDetailButton));
}

function isVisible(action: DetailAction): boolean {
  try {
    // An action without a test is shown even when there is no asset. The answer must come at once:
    // a promise would count as yes.
    return !action.isVisible || Boolean(action.isVisible(shownAsset));
  } catch {
    return false; // it can't tell
  }
}

function createToolbarButton(entry: ToolbarButton): HTMLElement {
  const content = entry.label ? [String(entry.label)] : [icon("plug")];
  return createButton(entry, "plugin-tb-btn", content, () => entry.onClick());
}

function createDetailButton(action: DetailAction): HTMLElement {
  const content = [
    action.icon && pluginIcon(String(action.icon)),
    action.label && el("span", { className: "cut" }, String(action.label)),
  ];
  // The asset is read at the click, not when the button is drawn.
  return createButton(action, "plugin-detail-action-btn", content, (button) => action.onClick(shownAsset, button));
}

function createButton(
  { label, tooltip }: { label?: string; tooltip?: string },
  className: string,
  content: Parameters<typeof el>[2][],
  run: (button: HTMLElement) => unknown,
): HTMLElement {
  // With the label "Scan" and the tooltip "Scan this file", the title is "Scan this file" and a
  // failure is reported as "Scan: …". With the tooltip alone, it serves for both.
  const name = label || tooltip || translate("plugins.unnamedButton");
  const look = label ? "btn btn-quiet btn-small" : "icon-btn";
  const button = el(
    "button",
    { type: "button", className: `${look} ${className}`, title: tooltip || name, "data-repeated": true },
    ...content,
  );
  button.addEventListener("click", async () => {
    try {
      // Awaiting inside the try catches a handler that throws at once as well as one whose promise
      // is rejected later.
      await run(button);
    } catch (error) {
      console.error(`[plugins] "${name}" failed:`, error);
      showToast(`${name}: ${errorMessage(error)}`, "error");
    }
  });
  return button;
}
