import { byId } from "../../shell/element.ts";
import { createTabs } from "../../shell/tabs.ts";
import { renderAgentTools } from "./agent-tools-panel.ts";
import { initAiConfig } from "./ai-config.ts";
import { initApiKey, showApiKey } from "./api-key.ts";
import { initAutonomySettings } from "./autonomy-settings.ts";
import { initEmbeddingSettings, showEmbeddingSettings } from "./embedding-settings.ts";
import { initMcpSettings } from "./mcp-settings.ts";

let areToolsListed = false;

const tabs = createTabs(["config", "tools"], {
  prefix: "agent-",
  onSelect(tab) {
    if (tab !== "tools" || areToolsListed) return;
    areToolsListed = true;
    void renderAgentTools();
  },
});

/** Binds the category of the settings window that is about language models and assistants. */
export function initAgentPane(): void {
  if (!byId("agent-pane-config")) return;
  tabs.bind();
  initAiConfig();
  initApiKey();
  initEmbeddingSettings();
  initAutonomySettings();
  initMcpSettings();
}

export function showAgentSettings(
  stored: Parameters<typeof showApiKey>[0] & Parameters<typeof showEmbeddingSettings>[0],
): void {
  if (!byId("agent-pane-config")) return;
  showApiKey(stored);
  showEmbeddingSettings(stored);
}
