import type { Command } from "../shell/commands/command-registry.ts";
import type { showToast } from "../shell/toast.ts";
import type { ContextMenuItem, DetailAction, PluginFileType, ToolbarButton } from "./page-entries.ts";
import type { PluginManager } from "./plugin-manager.ts";
import type { PluginRegistryEntry } from "./plugin-registry.ts";

/** The lists are changed in place: others hold them. */
interface PluginUIRegistry {
  readonly toolbarButtons: ToolbarButton[];
  readonly contextMenuItems: ContextMenuItem[];
  readonly detailActions: DetailAction[];
}

type ToolHandler = (args: unknown) => unknown;

/** What the page shows. */
interface PluginView {
  view: string;
  selectedModelId: string | null;
}

declare global {
  interface Window {
    /** What plug-ins add to the page. */
    __qvUIRegistry?: PluginUIRegistry;
    /** What the assistant can have plug-ins do, by the tools' full names. */
    __qvToolHandlers?: Map<string, ToolHandler>;
    __qvJobHandlers?: Map<string, ToolHandler>;
    /** The file types that plug-ins have added, by extension. */
    __qvFileTypeRegistry?: Map<string, PluginFileType>;
    /** For plug-ins to read. */
    __qvAppContext?: PluginView;
    /** The plug-ins that this page knows, by their ids. */
    __qvPluginRegistry?: Record<string, PluginRegistryEntry>;
    /** Plug-ins whose state could not be told to the server. */
    __qvPluginStateSyncFailures?: Set<string>;
    /** To be called after every change of what plug-ins add to the page. */
    __qvNotifyUIUpdate?: () => void;
    __qvShowToast?: typeof showToast;
    /** Missing where the page could not load it. */
    pluginManager?: PluginManager;
  }
}

/** Makes everything that plug-ins and the page share. What is there already stays. */
export function createPageRegistries(): void {
  defineLockedGlobal("__qvCommandRegistry", new Map<string, Command>());
  defineLockedGlobal("__qvUIRegistry", createPluginUIRegistry());
  window.__qvToolHandlers ??= new Map();
  window.__qvFileTypeRegistry ??= new Map();
  window.__qvAppContext ??= { view: "library", selectedModelId: null };
  window.__qvPluginRegistry ??= {};
}

/** Nobody can put another value there afterwards: what others have added to the old one would be lost. */
function defineLockedGlobal<Name extends keyof Window>(name: Name, initial: Window[Name]): void {
  const value = window[name] ?? initial;
  Object.defineProperty(window, name, { value, writable: false, configurable: false, enumerable: true });
}

function createPluginUIRegistry(): PluginUIRegistry {
  return Object.freeze({ toolbarButtons: [], contextMenuItems: [], detailActions: [] });
}
