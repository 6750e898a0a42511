import { apiClient } from "../shell/api.ts";
import { byId } from "../shell/element.ts";
import { failureReason } from "../shell/failure-reason.ts";
import { translate } from "../shell/i18n.ts";
import { showToast } from "../shell/toast.ts";
import { initAboutPanel } from "./about-panel.ts";
import { initAgentPane, showAgentSettings } from "./agent/agent-pane.ts";
import { showAiConfig } from "./agent/ai-config.ts";
import { refreshMcpStatus } from "./agent/mcp-settings.ts";
import { initAssetTypesPanel } from "./asset-types-panel.ts";
import { initBrowserSites } from "./browser-sites-panel.ts";
import { initPluginManager } from "./plugins/plugin-manager.ts";
import { initSettingsWindow, openSettingsWindow } from "./settings-window.ts";
import { initShortcutSettings } from "./shortcut-settings-panel.ts";
import { initStoragePane, showStorageFolder } from "./storage-pane.ts";

type StoredSettings = { downloadsDir: string } & Parameters<typeof showAgentSettings>[0];

const NOTICE_MS = 8000;

let openings = 0;

/** Binds the window with its panes, and the toolbar's button. */
export function initSettings(): void {
  initSettingsWindow({ onOpen: showStored });
  initAgentPane();
  initStoragePane();
  initAssetTypesPanel();
  initBrowserSites();
  initShortcutSettings();
  initPluginManager();
  initAboutPanel();
  byId("settings-btn")?.addEventListener("click", () => void openSettingsWindow());
}

/** All categories can be reached, whichever of them the window was opened with. */
function showStored(): void {
  openings += 1;
  void refreshMcpStatus();
  void fillForms(["save-ai-config-btn"], "/api/config/ai", showAiConfig);
  void fillForms(
    ["save-mcp-config-btn", "save-embed-config-btn", "settings-save-path-btn"],
    "/api/settings",
    showStoredSettings,
  );
}

/** A form that was saved before what is stored stands in it would clear that: until then, nothing in it can be used. */
async function fillForms<Stored>(saveButtons: string[], path: string, show: (stored: Stored) => void): Promise<void> {
  const opening = openings;
  const forms = saveButtons.flatMap((id) => byId(id)?.closest<HTMLElement>("section") ?? []);
  if (forms.length === 0) return;
  for (const form of forms) form.inert = true;
  try {
    const stored = await apiClient.get<Stored>(path);
    if (opening !== openings) return; // the window was opened anew, and what is typed there must stay
    show(stored);
    for (const form of forms) form.inert = false;
  } catch (error) {
    if (opening === openings) showToast(translate("settings.notRead", failureReason(error)), "error", NOTICE_MS);
  }
}

function showStoredSettings(stored: StoredSettings): void {
  showStorageFolder(stored.downloadsDir);
  showAgentSettings(stored);
}
