import { isPlainRecord } from "../../../common/exact-record.ts";
import type { TextKey } from "../i18n.ts";
import { readStoredJson, writeStoredJson } from "../page-storage.ts";

/** Fired on the document whenever a shortcut got other keys. */
export const SHORTCUTS_CHANGED = "qv:shortcuts-changed";
/** Whatever text is typed into. */
export const TEXT_FIELDS = "input, textarea, select, [contenteditable]:not([contenteditable='false'])";
const STORAGE_KEY = "qb_shortcut_overrides";

/** The shortcuts whose keys can be changed, with the usual ones. */
export const shortcutRegistry = [
  { id: "selectAll", defaultCombo: "ctrl+a", labelKey: "shortcuts.selectAll" },
  { id: "importFile", defaultCombo: "ctrl+i", labelKey: "shortcuts.addModel" },
  { id: "commandPalette", defaultCombo: "ctrl+p", labelKey: "shortcuts.commandPalette" },
  { id: "focusSearch", defaultCombo: "ctrl+k", labelKey: "shortcuts.focusSearch" },
  { id: "deleteSelected", defaultCombo: "delete", labelKey: "shortcuts.deleteSelected" },
  { id: "batchEdit", defaultCombo: "t", labelKey: "shortcuts.batchEditTags" },
  { id: "refreshLibrary", defaultCombo: "r", labelKey: "shortcuts.refresh" },
  { id: "showShortcutsHelp", defaultCombo: "?", labelKey: "shortcuts.showThisPanel" },
  { id: "quickPreview", defaultCombo: " ", labelKey: "shortcuts.quickPreview" },
] as const satisfies readonly { id: string; defaultCombo: string; labelKey: TextKey }[];

export type ShortcutId = (typeof shortcutRegistry)[number]["id"];
type Overrides = Partial<Record<ShortcutId, string>>;
type KeyPress = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

function readShortcutOverrides(): Overrides {
  const stored = readStoredJson(STORAGE_KEY);
  return isPlainRecord(stored) ? (stored as Overrides) : {};
}

function writeShortcutOverrides(overrides: Overrides): void {
  writeStoredJson(STORAGE_KEY, overrides);
  document.dispatchEvent(new CustomEvent(SHORTCUTS_CHANGED));
}

/** The keys of a shortcut, such as "ctrl+k". */
export function getShortcutBinding(id: ShortcutId): string {
  const override = readShortcutOverrides()[id];
  if (typeof override === "string" && override) return override;
  return shortcutRegistry.find((shortcut) => shortcut.id === id)?.defaultCombo ?? "";
}

export function hasShortcutOverride(id: ShortcutId): boolean {
  return Object.hasOwn(readShortcutOverrides(), id);
}

export function findShortcutByBinding(combo: string) {
  return shortcutRegistry.find(({ id }) => getShortcutBinding(id) === combo);
}

export function setShortcutOverride(id: ShortcutId, combo: string): void {
  writeShortcutOverrides({ ...readShortcutOverrides(), [id]: combo });
}

export function resetShortcutOverride(id: ShortcutId): void {
  const { [id]: _reset, ...others } = readShortcutOverrides();
  writeShortcutOverrides(others);
}

export function resetAllShortcutOverrides(): void {
  writeShortcutOverrides({});
}

/** Shift counts only with a letter: in a character such as "?" it is there already. */
export function keyComboFromEvent({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyPress): string {
  const name = key.toLowerCase();
  const parts = [
    ctrlKey || metaKey ? "ctrl" : "",
    shiftKey && /^[a-z]$/.test(name) ? "shift" : "",
    altKey ? "alt" : "",
  ];
  return [...parts.filter(Boolean), name].join("+");
}

/** For shortcuts that hold everywhere, in text fields too: there only keys that write nothing count. */
export function matchesShortcut(event: KeyboardEvent, id: ShortcutId): boolean {
  return keyComboFromEvent(event) === getShortcutBinding(id) && !mayBeTyping(event);
}

function mayBeTyping({ key, ctrlKey, metaKey, altKey, target }: KeyboardEvent): boolean {
  const writesNothing = ctrlKey || metaKey || altKey || /^F\d+$/.test(key);
  return !writesNothing && target instanceof Element && target.closest(TEXT_FIELDS) !== null;
}

/** The keys as they stand on a key cap: "Ctrl+K". */
export function formatShortcutLabel(combo: string): string {
  return combo
    .split("+")
    .map((part) => (part === " " ? "Space" : part.charAt(0).toUpperCase() + part.slice(1)))
    .join("+");
}
