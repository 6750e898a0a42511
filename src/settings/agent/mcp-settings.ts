import { apiClient } from "../../shell/api.ts";
import { currentLocale } from "../../shell/date-texts.ts";
import { byId, setText } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { createMessageLine } from "../plugins/message-line.ts";

interface McpStatus {
  available?: boolean;
  connected?: boolean;
  lastSeenAt?: string | null;
}

const SHOWN_FOR_MS = 4000;

const say = createMessageLine("mcp-copy-msg");

/** Binds what connects outside assistants to the library. */
export function initMcpSettings(): void {
  byId("mcp-copy-config-btn")?.addEventListener("click", () => void copyMcpConfig());
}

/** Shows whether an outside assistant is there, or was. */
export async function refreshMcpStatus(): Promise<void> {
  const status = await apiClient.get<McpStatus>("/api/mcp/status").catch((): McpStatus => ({}));
  const { tone, text } = describe(status);
  const dot = byId("mcp-status-dot");
  if (dot) dot.className = `dot ${tone}`;
  setText("mcp-status-text", text);
}

function describe({ available, connected, lastSeenAt }: McpStatus): { tone: string; text: string } {
  if (available === false) return { tone: "", text: translate("mcpSettings.packagedUnavailable") };
  if (connected) return { tone: "ok", text: translate("mcpSettings.statusConnected") };
  if (!lastSeenAt) return { tone: "", text: translate("mcpSettings.statusNeverConnected") };
  const time = new Date(lastSeenAt).toLocaleString(currentLocale());
  return { tone: "warn", text: translate("mcpSettings.statusLastSeen", time) };
}

async function copyMcpConfig(): Promise<void> {
  try {
    const { available, snippet } = await apiClient.get<{ available?: boolean; snippet?: object }>("/api/mcp/config");
    if (available === false || !snippet) {
      say(translate("mcpSettings.packagedUnavailable"));
      return;
    }
    await navigator.clipboard.writeText(JSON.stringify(snippet, null, 2));
    say(translate("mcpSettings.copiedMsg"), "ok", SHOWN_FOR_MS);
  } catch {
    say(translate("mcpSettings.copyFailedMsg"), "danger", SHOWN_FOR_MS);
  }
}
