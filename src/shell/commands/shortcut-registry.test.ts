import { beforeEach, expect, test } from "vitest";
import {
  findShortcutByBinding,
  formatShortcutLabel,
  getShortcutBinding,
  hasShortcutOverride,
  keyComboFromEvent,
  matchesShortcut,
  resetShortcutOverride,
  setShortcutOverride,
} from "./shortcut-registry.ts";

const press = (key: string, modifiers: KeyboardEventInit = {}) => new KeyboardEvent("keydown", { key, ...modifiers });

beforeEach(() => localStorage.clear());

test("a key press is named by what it writes, with the modifiers that matter", () => {
  expect(keyComboFromEvent(press("A", { metaKey: true, shiftKey: true }))).toBe("ctrl+shift+a");
  expect(matchesShortcut(press("?", { shiftKey: true }), "showShortcutsHelp")).toBe(true);
  expect(matchesShortcut(press("T", { shiftKey: true }), "batchEdit")).toBe(false);
});

test("other keys replace the usual ones until they are taken back; empty ones don't count", () => {
  setShortcutOverride("focusSearch", "/");
  expect(matchesShortcut(press("/"), "focusSearch")).toBe(true);
  expect(findShortcutByBinding("/")?.id).toBe("focusSearch");
  setShortcutOverride("focusSearch", "");
  expect([getShortcutBinding("focusSearch"), hasShortcutOverride("focusSearch")]).toEqual(["ctrl+k", true]);
  resetShortcutOverride("focusSearch");
  expect(hasShortcutOverride("focusSearch")).toBe(false);
});

test("in a text field only keys that write nothing are shortcuts", () => {
  const note = document.body.appendChild(document.createElement("textarea"));
  const isShortcut = (combo: string, event: KeyboardEvent) => {
    setShortcutOverride("focusSearch", combo);
    note.dispatchEvent(event);
    return matchesShortcut(event, "focusSearch");
  };
  expect([isShortcut("/", press("/")), isShortcut("delete", press("Delete"))]).toEqual([false, false]);
  expect([isShortcut("f3", press("F3")), isShortcut("alt+s", press("s", { altKey: true }))]).toEqual([true, true]);
});

test("key caps are easy to read", () => {
  expect(["ctrl+shift+k", " ", "arrowup", "ctrl+ ", ""].map(formatShortcutLabel)).toEqual([
    "Ctrl+Shift+K",
    "Space",
    "Arrowup",
    "Ctrl+Space",
    "",
  ]);
});
