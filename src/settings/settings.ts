import { apiClient } from "../shell/api.ts";
import { errorMessage } from "../shell/display-values.ts";
import { byId } from "../shell/element.ts";
import { showToast } from "../shell/toast.ts";
import { initAboutPanel } from "./about-panel.ts";
import { initAgentPane, refreshAgentPane, showAgentSettings } from "./agent/agent-pane.ts";
import { initAssetTypesPanel } from "./asset-types-panel.ts";
import { initBrowserSites } from "./browser-sites-panel.ts";
import { initPluginManager } from "./plugins/plugin-manager.ts";
import { initSettingsWindow, openSettingsWindow, type SettingsCategory } from "./settings-window.ts";
import { initShortcutSettings } from "./shortcut-settings-panel.ts";
import { initStoragePane, showStorageFolder } from "./storage-pane.ts";

type StoredSettings = { downloadsDir: string } & Parameters<typeof showAgentSettings>[0];

/** Binds the window with its panes, and the toolbar's button, which also fills in what the server has stored. */
export function initSettings(): void {
  initSettingsWindow();
  initAgentPane();
  initStoragePane();
  initAssetTypesPanel();
  initBrowserSites();
  initShortcutSettings();
  initPluginManager();
  initAboutPanel();
  byId("settings-btn")?.addEventListener("click", () => void openSettings());
}

/** Opens the window with what the server has stored. A form that was saved before that is there would clear it. */
export async function openSettings(category?: SettingsCategory): Promise<void> {
  void openSettingsWindow(category);
  allowEditing(false);
  try {
    await Promise.all([loadStoredSettings(), refreshAgentPane()]);
    allowEditing(true);
  } catch (error) {
    showToast(errorMessage(error), "error");
  }
}

function allowEditing(isAllowed: boolean): void {
  const forms = document.querySelectorAll<HTMLElement>('#agent-pane-config, .sw-pane[data-cat="storage"]');
  for (const form of forms) form.inert = !isAllowed;
}

async function loadStoredSettings(): Promise<void> {
  const stored = await apiClient.get<StoredSettings>("/api/settings");
  showStorageFolder(stored.downloadsDir);
  showAgentSettings(stored);
}
