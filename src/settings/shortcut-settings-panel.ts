import {
  findShortcutByBinding,
  formatShortcutLabel,
  getShortcutBinding,
  hasShortcutOverride,
  keyComboFromEvent,
  resetAllShortcutOverrides,
  resetShortcutOverride,
  SHORTCUTS_CHANGED,
  type ShortcutId,
  setShortcutOverride,
  shortcutRegistry,
} from "../shell/commands/shortcut-registry.ts";
import { byId, el } from "../shell/element.ts";
import { onLanguageChanged, translate } from "../shell/i18n.ts";
import { onCategorySelected } from "./settings-window.ts";

type Shortcut = (typeof shortcutRegistry)[number];

const CONFLICT_SHOWN_MS = 2000;
const MODIFIERS = new Set(["Control", "Shift", "Alt", "Meta"]);

let rows: { show: () => void }[] = [];
/** The shortcut whose next keys are awaited, and the way to stop waiting. */
let capture: { id: ShortcutId; end: () => void } | null = null;

/** Lists the shortcuts with their keys, which can be changed here. */
export function initShortcutSettings(): void {
  onCategorySelected("shortcuts", renderShortcutSettings);
  onLanguageChanged(renderShortcutSettings);
  document.addEventListener(SHORTCUTS_CHANGED, showRows);
}

function renderShortcutSettings(): void {
  const created = shortcutRegistry.map(createRow);
  rows = created;
  const resetAll = el(
    "button",
    { type: "button", id: "shortcuts-reset-all-btn", className: "btn" },
    translate("settingsWindow.shortcuts.resetAll"),
  );
  resetAll.addEventListener("click", resetAllShortcutOverrides);
  byId("shortcuts-settings-list")?.replaceChildren(
    ...created.map(({ root }) => root),
    el("div", { className: "set-row" }, resetAll),
  );
  showRows();
}

function showRows(): void {
  for (const { show } of rows) show();
}

function createRow({ id, labelKey }: Shortcut) {
  const label = translate(labelKey);
  const badge = el("span", { className: "state plain" }, translate("settingsWindow.shortcuts.customBadge"));
  const reset = el(
    "button",
    { type: "button", className: "btn btn-quiet btn-small" },
    translate("settingsWindow.shortcuts.resetOne"),
  );
  const key = el("button", { type: "button", className: "key" });
  const root = el(
    "div",
    { className: "set-row" },
    el("span", {}, label),
    badge,
    el("span", { className: "gap" }),
    reset,
    key,
  );

  reset.addEventListener("click", () => {
    key.focus(); // the button goes away
    resetShortcutOverride(id);
  });
  key.addEventListener("click", () => captureKeys(id, showConflict));
  return { root, show };

  function show(): void {
    const isCapturing = capture?.id === id;
    const keys = formatShortcutLabel(getShortcutBinding(id));
    fillKey(isCapturing ? translate("settingsWindow.shortcuts.pressKey") : keys);
    key.classList.toggle("capturing", isCapturing);
    badge.hidden = reset.hidden = !hasShortcutOverride(id);
  }

  function showConflict(other: Shortcut): void {
    fillKey(translate("settingsWindow.shortcuts.conflict", translate(other.labelKey)));
    setTimeout(show, CONFLICT_SHOWN_MS);
  }

  function fillKey(text: string): void {
    key.textContent = text;
    key.setAttribute("aria-label", `${label}: ${text}`);
  }
}

/** Waits for the next keys, before anybody else on the page gets to see them. */
function captureKeys(id: ShortcutId, showConflict: (other: Shortcut) => void): void {
  capture?.end();
  const listening = new AbortController();
  const { signal } = listening;
  capture = { id, end };
  document.addEventListener("keydown", takeKeys, { signal, capture: true });
  // Whoever clicks elsewhere, to close the window for one, has thought better of it.
  document.addEventListener("pointerdown", end, { signal, capture: true });
  showRows();

  function takeKeys(event: KeyboardEvent): void {
    if (MODIFIERS.has(event.key) || event.repeat) return; // Enter may still be down from the click on the key cap
    event.preventDefault();
    event.stopImmediatePropagation();
    end();
    if (event.key === "Escape") return;
    const combo = keyComboFromEvent(event);
    const owner = findShortcutByBinding(combo);
    if (owner && owner.id !== id) showConflict(owner);
    else setShortcutOverride(id, combo);
  }

  function end(): void {
    listening.abort();
    capture = null;
    showRows();
  }
}
