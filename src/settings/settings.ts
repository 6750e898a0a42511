import { apiClient } from "../shell/api.ts";
import { errorMessage } from "../shell/display-values.ts";
import { byId } from "../shell/element.ts";
import { showToast } from "../shell/toast.ts";
import { initAboutPanel } from "./about-panel.ts";
import { initAssetTypesPanel } from "./asset-types-panel.ts";
import { initBrowserSites } from "./browser-sites-panel.ts";
import { initPluginManager } from "./plugins/plugin-manager.ts";
import { initSettingsWindow, openSettingsWindow } from "./settings-window.ts";
import { initShortcutSettings } from "./shortcut-settings-panel.ts";
import { initStoragePane, showStorageFolder } from "./storage-pane.ts";

interface StoredSettings {
  downloadsDir: string;
}

/** Binds the window with its panes, and the toolbar's button, which also fills in what the server has stored. */
export function initSettings(): void {
  initSettingsWindow();
  initStoragePane();
  initAssetTypesPanel();
  initBrowserSites();
  initShortcutSettings();
  initPluginManager();
  initAboutPanel();
  byId("settings-btn")?.addEventListener("click", () => {
    void openSettingsWindow();
    void loadStoredSettings();
  });
}

async function loadStoredSettings(): Promise<void> {
  try {
    const { downloadsDir } = await apiClient.get<StoredSettings>("/api/settings");
    showStorageFolder(downloadsDir);
  } catch (error) {
    showToast(errorMessage(error), "error");
  }
}
