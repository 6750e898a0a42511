import { errorMessage } from "../display-values.ts";
import { byId } from "../element.ts";
import { onLanguageChanged, type TextKey, translate } from "../i18n.ts";
import { iconSvg } from "../icons.ts";
import { showToast } from "../toast.ts";
import { formatShortcutLabel, getShortcutBinding, SHORTCUTS_CHANGED, type ShortcutId } from "./shortcut-registry.ts";
import { openShortcutsOverlay } from "./shortcuts-overlay.ts";

/** A command of the palette. The page enters its own ones, plug-ins add theirs. */
export interface Command {
  id: string;
  label: string;
  /** A drawing in SVG, the name of an icon, or a character. */
  icon?: string;
  /** The keys that do the same. */
  keybind?: string;
  description?: string;
  /** Only other plug-ins give it arguments. */
  handler: (args?: unknown) => unknown;
  /** Whoever entered the command; the page is `app`. */
  pluginId?: string;
}

export const APP_COMMANDS_ID = "app";

interface AppCommand {
  id: string;
  labelKey: TextKey;
  icon: string;
  shortcut?: ShortcutId;
  /** What it does, or the window's function that does it, with its argument. */
  action: (() => unknown) | readonly [name: string, argument?: string];
}

const appCommands: readonly AppCommand[] = [
  {
    id: "app.search",
    labelKey: "commandPalette.cmd.search",
    icon: "search",
    shortcut: "focusSearch",
    action: () => byId("inline-search-input")?.focus(),
  },
  {
    id: "app.settings",
    labelKey: "commandPalette.cmd.settings",
    icon: "settings",
    action: () => byId("settings-btn")?.click(),
  },
  { id: "app.plugins", labelKey: "commandPalette.cmd.plugins", icon: "puzzle", action: ["openPluginsModal"] },
  { id: "app.import", labelKey: "commandPalette.cmd.import", icon: "folder", action: ["openModal", "folder"] },
  {
    id: "app.shortcuts",
    labelKey: "commandPalette.cmd.shortcuts",
    icon: "keyboard",
    shortcut: "showShortcutsHelp",
    action: openShortcutsOverlay,
  },
  {
    id: "app.refresh",
    labelKey: "commandPalette.cmd.refresh",
    icon: "refresh",
    shortcut: "refreshLibrary",
    action: ["fetchModels"],
  },
  { id: "app.autoClassify", labelKey: "commandPalette.cmd.autoClassify", icon: "bot", action: ["runAutoClassify"] },
  { id: "app.seriesDetect", labelKey: "commandPalette.cmd.seriesDetect", icon: "link", action: ["runSeriesDetect"] },
  { id: "app.bulkCover", labelKey: "commandPalette.cmd.bulkCover", icon: "image", action: ["runBulkCoverGen"] },
  { id: "app.bulkAnalyze", labelKey: "commandPalette.cmd.bulkAnalyze", icon: "ruler", action: ["runBulkAnalyze"] },
];

/** Enters the page's own commands, and keeps their labels and keys up to date. */
export function initAppCommands(): void {
  enterAppCommands();
  onLanguageChanged(enterAppCommands);
  document.addEventListener(SHORTCUTS_CHANGED, enterAppCommands);
}

/** The commands whose label or id holds the text, in the order in which they were entered. */
export function findCommands(text: string): Command[] {
  const wanted = text.trim().toLowerCase();
  return [...registry().values()].filter(
    (command) => isAvailable(command) && [command.label, command.id].some((name) => holds(name, wanted)),
  );
}

export async function runCommand({ label, handler }: Command): Promise<void> {
  try {
    await handler();
  } catch (error) {
    console.error("[CmdPalette] error:", error);
    showToast(`${label}: ${errorMessage(error)}`, "error");
  }
}

function enterAppCommands(): void {
  for (const { id, labelKey, icon, shortcut, action } of appCommands) {
    registry().set(id, {
      id,
      label: translate(labelKey),
      icon: iconSvg(icon),
      keybind: shortcut && formatShortcutLabel(getShortcutBinding(shortcut)),
      handler: typeof action === "function" ? action : () => windowFunction(action[0])?.(...action.slice(1)),
      pluginId: APP_COMMANDS_ID,
    });
  }
}

/** A command that the page can't carry out yet isn't offered. */
function isAvailable({ id }: Command): boolean {
  const action = appCommands.find((command) => command.id === id)?.action;
  return !action || typeof action === "function" || windowFunction(action[0]) !== undefined;
}

function windowFunction(name: string): ((...values: unknown[]) => unknown) | undefined {
  const member = (window as unknown as Record<string, unknown>)[name];
  return typeof member === "function" ? (member as (...values: unknown[]) => unknown) : undefined;
}

function holds(name: string, wanted: string): boolean {
  return String(name).toLowerCase().includes(wanted);
}

/** Plug-ins share this very map. */
function registry(): Map<string, Command> {
  window.__qvCommandRegistry ??= new Map();
  return window.__qvCommandRegistry;
}

declare global {
  interface Window {
    __qvCommandRegistry?: Map<string, Command>;
  }
}
