import type { Database } from "better-sqlite3";
import { normalizePluginToolReference, normalizeToolSpec, type ToolSpec } from "../../common/agent-tool-spec.ts";
import { recordOrEmpty } from "../../common/exact-record.ts";

/** Stores what a plug-in's tool can do, under the name that is asked for, whatever the description calls itself. */
export function storePluginTool(db: Database, pluginId: string, toolName: string, description: unknown): ToolSpec {
  const { localName } = normalizePluginToolReference(pluginId, toolName);
  const spec = normalizeToolSpec({ ...recordOrEmpty(description), name: localName }, { pluginId });
  db.prepare(`
    INSERT OR REPLACE INTO plugin_tool_specs (tool_name, plugin_id, spec_json, updated_at)
    VALUES (?, ?, ?, unixepoch())
  `).run(spec.name, pluginId, JSON.stringify(spec));
  return spec;
}

export function removePluginTool(db: Database, pluginId: string, toolName: string): void {
  const { scopedName } = normalizePluginToolReference(pluginId, toolName);
  db.prepare("DELETE FROM plugin_tool_specs WHERE tool_name = ? AND plugin_id = ?").run(scopedName, pluginId);
}
