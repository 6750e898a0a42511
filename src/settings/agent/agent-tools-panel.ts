import { apiClient } from "../../shell/api.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { fillPane } from "../plugins/fill-pane.ts";

interface AgentTool {
  name: string;
  description?: string;
  source: "builtin" | "plugin";
  pluginId?: string;
  riskLevel: string;
  mcpExposed?: boolean;
}

/** Lists the tools that the assistant may call, those of each plug-in for themselves. */
export async function renderAgentTools(): Promise<void> {
  await fillPane("agent-tools-list", async () => {
    const { tools } = await apiClient.get<{ tools: AgentTool[] }>("/api/agent/tools");
    if (tools.length === 0) return [el("p", { className: "hint" }, translate("settingsWindow.agentTools.empty"))];
    const groups = new Map<string, AgentTool[]>();
    for (const tool of tools) {
      const heading =
        tool.source === "plugin"
          ? translate("settingsWindow.agentTools.pluginGroup", tool.pluginId ?? "")
          : translate("settingsWindow.agentTools.builtinGroup");
      groups.set(heading, [...(groups.get(heading) ?? []), tool]);
    }
    return [...groups].map(([heading, members]) =>
      el("section", {}, el("h3", { className: "sec-label" }, heading), ...members.map(toolRow)),
    );
  });
}

function toolRow({ name, description, riskLevel, mcpExposed }: AgentTool): HTMLElement {
  return el(
    "div",
    { className: "tool-row" },
    el("span", { className: "risk-badge", "data-risk": riskLevel }, riskLevel),
    el("b", {}, name, mcpExposed && el("span", { className: "badge soft" }, "MCP")),
    el("p", { className: "hint" }, description),
  );
}
