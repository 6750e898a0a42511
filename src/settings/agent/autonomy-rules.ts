import type { TextKey } from "../../shell/i18n.ts";

/** What the assistant may do by itself, as the server lists it. */
export interface AutonomySetting {
  id: string;
  /** The name of a tool, or any other pattern. */
  tool_pattern: string;
  risk_level: string;
  auto_approve: 0 | 1;
  scope: string;
}

export const POLICY_SETTINGS = "/api/policy/settings";

export const builtinAgentTools: readonly { tool: string; riskLevel: string; label: TextKey }[] = [
  { tool: "search_models", riskLevel: "L0", label: "autonomySettings.tool.searchModels" },
  { tool: "get_model", riskLevel: "L0", label: "autonomySettings.tool.getModel" },
  { tool: "get_stats", riskLevel: "L0", label: "autonomySettings.tool.getStats" },
  { tool: "find_duplicates", riskLevel: "L0", label: "autonomySettings.tool.findDuplicates" },
  { tool: "list_collections", riskLevel: "L0", label: "autonomySettings.tool.listCollections" },
  { tool: "create_model", riskLevel: "L1", label: "autonomySettings.tool.createModel" },
  { tool: "update_model", riskLevel: "L2", label: "autonomySettings.tool.updateModel" },
  { tool: "delete_model", riskLevel: "L3", label: "autonomySettings.tool.deleteModel" },
];

export const riskNames: Readonly<Record<string, TextKey>> = {
  L0: "autonomySettings.risk.L0",
  L1: "autonomySettings.risk.L1",
  L2: "autonomySettings.risk.L2",
  L3: "autonomySettings.risk.L3",
};
