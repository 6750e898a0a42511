/*
 * Turns the entries that plug-ins have registered on the window into entries of the generic menu,
 * and runs their handlers so that an error ends in the console.
 */
import type { ContextMenuItem as PluginMenuItem } from "../../plugins/page-entries.ts";
import { icon } from "../../shell/icon-element.ts";
import { pluginIcon } from "../../shell/plugin-icon.ts";
import type { ContextMenuItem } from "./generic-ctx-menu.ts";

/** What plug-ins offer for an asset. A plug-in's failure is its own. */
export function pluginMenuItems(modelId: string): ContextMenuItem[] {
  // Without a registry the list is empty, and the menu then leaves out the separator too.
  const items = window.__qvUIRegistry?.contextMenuItems ?? [];
  return items.map((item) => ({
    label: String(item.label),
    icon: item.icon ? pluginIcon(String(item.icon)) : icon("plug"),
    onClick: () => void callHandler(item, modelId),
  }));
}

async function callHandler({ label, handler }: PluginMenuItem, modelId: string): Promise<void> {
  try {
    // Awaited inside the try, so a rejected promise is caught like a direct throw.
    await handler({ modelId });
  } catch (error) {
    console.error(`[plugins] "${label}" failed:`, error);
  }
}
