/*
 * Lets a plug-in add buttons, menu entries, commands and file types by writing into registries
 * that hang on window. A method that adds something first checks the permission, then whether the
 * host has been stopped; only then does it stamp the entry with the plug-in's id, store it and
 * signal the page. A missing permission throws, while a stopped host quietly adds nothing.
 * Commands can be run from here as well, by their full key.
 */
import type { Command } from "../../shell/commands/command-registry.ts";
import type { ContextMenuItem, DetailAction, PluginFileType, ToolbarButton } from "../page-entries.ts";
import type { PluginHost } from "./plugin-host.ts";

/**
 * The id is left out because the plug-in doesn't choose it: it is filled in from the manifest.
 */
type Given<Entry> = Omit<Entry, "pluginId">;

/**
 * What the plug-in adds to the page. It gets its entries back: after it has changed a label there, the page shows the new
 * one as soon as it draws again.
 */
export function createUi(host: PluginHost) {
  const { id: pluginId } = host.manifest;
  return {
    addToolbarButton(button: Given<ToolbarButton>): ToolbarButton | undefined {
      host.requirePermission("ui:toolbar");
      return add(window.__qvUIRegistry?.toolbarButtons, button);
    },
    addContextMenuItem(item: Given<ContextMenuItem>): void {
      host.requirePermission("ui:contextmenu");
      add(window.__qvUIRegistry?.contextMenuItems, item);
    },
    addDetailAction(action: Given<DetailAction>): DetailAction | undefined {
      host.requirePermission("ui:toolbar");
      const entry = add(window.__qvUIRegistry?.detailActions, action);
      // Sent only when an entry was really added; a stopped host or a missing registry leaves
      // nothing new to show.
      if (entry) document.dispatchEvent(new Event("qv:detail-actions-changed"));
      return entry;
    },
    addCommand(command: Given<Command>): Command | undefined {
      host.requirePermission("ui:commands");
      if (host.isStopped()) return undefined;
      const entry = { ...command, pluginId };
      // The id in front keeps equal command ids of two plug-ins apart: "run" of the plug-in
      // "tidier" is stored as "tidier.run", and execute must be given that full key.
      window.__qvCommandRegistry?.set(`${pluginId}.${command.id}`, entry);
      window.__qvNotifyUIUpdate?.();
      return entry;
    },
    removeCommand(commandId: string): void {
      window.__qvCommandRegistry?.delete(`${pluginId}.${commandId}`);
      window.__qvNotifyUIUpdate?.();
    },
    notify(message: string, type = "info"): void {
      window.dispatchEvent(new CustomEvent("qv:notify", { detail: { message, type, pluginId } }));
    },
  };

  function add<Entry>(entries: Entry[] | undefined, given: Given<Entry>): Entry | undefined {
    if (!entries || host.isStopped()) return undefined;
    // The id stands behind the spread, so one that the plug-in passes along all the same is
    // overwritten.
    const entry = { ...given, pluginId } as Entry;
    entries.push(entry);
    window.__qvNotifyUIUpdate?.();
    return entry;
  }
}

/** Types of files that the plug-in can handle. */
export function createFileTypes(host: PluginHost) {
  const { id: pluginId } = host.manifest;
  return {
    register(fileType: Given<PluginFileType>): void {
      host.requirePermission("fileTypes:register");
      if (host.isStopped()) return;
      // The key is in lower case, so ".STL" and ".stl" are one type; unregister must shorten its
      // argument the same way to find it.
      window.__qvFileTypeRegistry?.set(fileType.extension.toLowerCase(), { ...fileType, pluginId });
      window.dispatchEvent(new Event("qv:filetypes-updated"));
    },
    unregister(extension: string): void {
      const key = extension.toLowerCase();
      const registry = window.__qvFileTypeRegistry;
      // The key holds no plug-in id, so the owner is compared first. Otherwise one plug-in could
      // take away a type that another has registered.
      if (registry?.get(key)?.pluginId === pluginId) registry.delete(key);
      window.dispatchEvent(new Event("qv:filetypes-updated"));
    },
    getAll: () => [...(window.__qvFileTypeRegistry?.values() ?? [])],
  };
}

/** The commands of the page and of all plug-ins, and what the page shows. */
export function createCommands() {
  return {
    async execute(commandId: string, args?: unknown) {
      const handler = window.__qvCommandRegistry?.get(commandId)?.handler;
      if (!handler) throw new Error(`Command not found: ${commandId}`);
      return handler(args);
    },
    getContext: () => window.__qvAppContext ?? { view: "library", selectedModelId: null },
  };
}
