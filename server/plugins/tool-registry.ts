import type { Database } from "better-sqlite3";
import { normalizePluginToolReference, normalizeToolSpec, type ToolSpec } from "../../common/agent-tool-spec.ts";
import { recordOrEmpty, type UnknownRecord } from "../../common/exact-record.ts";
import { parseArr, tryParse } from "../db/asset-record.ts";
import { isPluginEnabled, type PluginDirectory } from "./plugin-directory.ts";
import { TOOL_LIST_KEY } from "./plugin-storage.ts";

/** A tool that can be called now. */
export interface PluginTool extends ToolSpec {
  pluginId: string;
  /** Known only from a list that an older release has kept. */
  legacy?: true;
}

interface Services {
  db: Database;
  plugins: Pick<PluginDirectory, "isReleaseAllowed">;
}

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

/** All of them, also those that an older release has stored as a list. */
export function removePluginTools(db: Database, pluginId: string): void {
  db.prepare("DELETE FROM plugin_tool_specs WHERE plugin_id = ?").run(pluginId);
  db.prepare("DELETE FROM plugin_storage WHERE pluginId = ? AND key = ?").run(pluginId, TOOL_LIST_KEY);
}

/** What was stored of a tool; whether its plug-in may do anything now is left open. */
export function readPluginToolSpec(db: Database, toolName: string): ToolSpec | null {
  const text = db
    .prepare<[string], string>("SELECT spec_json FROM plugin_tool_specs WHERE tool_name = ?")
    .pluck()
    .get(toolName);
  return tryParse(text, null);
}

/** A tool by its full name; null when its plug-in may do nothing now. */
export function findPluginTool(services: Services, toolName: string): PluginTool | null {
  const [pluginId = ""] = toolName.split(":", 1);
  return listToolsOf(services, pluginId).find(({ name }) => name === toolName) ?? null;
}

/** The tools of all plug-ins that may do something now. */
export function listPluginTools(services: Services): PluginTool[] {
  return services.db
    .prepare<[string], string>(`
      SELECT plugin_id FROM plugin_tool_specs
      UNION
      SELECT pluginId FROM plugin_storage WHERE key = ?
    `)
    .pluck()
    .all(TOOL_LIST_KEY)
    .flatMap((pluginId) => listToolsOf(services, pluginId));
}

function listToolsOf(services: Services, pluginId: string): PluginTool[] {
  const { db } = services;
  const specs = db
    .prepare<[string], string>("SELECT spec_json FROM plugin_tool_specs WHERE plugin_id = ? ORDER BY tool_name")
    .pluck()
    .all(pluginId)
    .flatMap((text) => tryParse<ToolSpec | []>(text, []));
  const known = new Set(specs.map(({ name }) => name));
  const older = readOlderTools(db, pluginId).filter(({ name }) => !known.has(name));
  const tools = [...specs, ...older].map((spec) => ({ ...spec, pluginId }));
  return tools.length > 0 && isPluginEnabled(services, pluginId) ? tools : [];
}

function readOlderTools(db: Database, pluginId: string): (ToolSpec & { legacy: true })[] {
  const list = db
    .prepare<[string, string], string>("SELECT value FROM plugin_storage WHERE pluginId = ? AND key = ?")
    .pluck()
    .get(pluginId, TOOL_LIST_KEY);
  return parseArr(list).flatMap((entry) => {
    const description = recordOrEmpty(entry);
    try {
      const spec = normalizeToolSpec({ ...description, name: localNameOf(description) }, { pluginId });
      return [{ ...spec, legacy: true as const }];
    } catch {
      return []; // what this release can't make out, it doesn't offer
    }
  });
}

function localNameOf({ originalName, name }: UnknownRecord): unknown {
  return originalName ?? (typeof name === "string" ? name.slice(name.indexOf(":") + 1) : name);
}
