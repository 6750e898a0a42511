import type { IAssetTypePlugin } from "./asset-type-plugin.ts";
import { BUILTIN_ASSET_TYPE_PLUGINS } from "./builtin-asset-type-plugins.ts";

type PluginInput = Omit<IAssetTypePlugin, "name"> & { name?: string };

interface DetectedAssetType {
  type: string;
  confidence: number;
  plugin: IAssetTypePlugin | null;
}

const plugins = new Map<string, IAssetTypePlugin>();
for (const plugin of BUILTIN_ASSET_TYPE_PLUGINS) registerAssetTypePlugin(plugin);

/** A plug-in with a known id takes the old one's place, so that ties are still decided in the old order. */
export function registerAssetTypePlugin(plugin: PluginInput): void {
  if (!plugin?.id || typeof plugin.id !== "string") throw new Error("plugin.id required");
  const name = plugin.name || plugin.label;
  if (!name) throw new Error(`plugin[${plugin.id}].name required`);
  if (!Array.isArray(plugin.assetTypes) || plugin.assetTypes.length === 0) {
    throw new Error(`plugin[${plugin.id}].assetTypes must be a non-empty array`);
  }
  if (!Array.isArray(plugin.extensions)) throw new Error(`plugin[${plugin.id}].extensions must be an array`);
  plugins.set(plugin.id, { ...plugin, name });
}

export function unregisterAssetTypePlugin(pluginId: string): void {
  plugins.delete(pluginId);
}

export function listAssetTypePlugins(): IAssetTypePlugin[] {
  return [...plugins.values()];
}

export function getAssetTypePlugin(pluginId: string): IAssetTypePlugin | undefined {
  return plugins.get(pluginId);
}

export function findPluginsForAssetType(assetType: string): IAssetTypePlugin[] {
  return listAssetTypePlugins().filter((plugin) => plugin.assetTypes.includes(assetType));
}

export function findPluginForExtension(ext: string): IAssetTypePlugin | null {
  const extension = ext.toLowerCase();
  return listAssetTypePlugins().find((plugin) => plugin.extensions.includes(extension)) ?? null;
}

export function listSupportedAssetTypes(): string[] {
  return [...new Set(listAssetTypePlugins().flatMap((plugin) => plugin.assetTypes))];
}

export function listSupportedExtensions(): string[] {
  return [...new Set(listAssetTypePlugins().flatMap((plugin) => plugin.extensions))];
}

/** The asset type of the plug-in that is surest of the file; the earlier one wins a tie. */
export function detect(filename: string, mimeType = ""): DetectedAssetType {
  let best: DetectedAssetType = { type: "other", confidence: 0, plugin: null };
  for (const plugin of plugins.values()) {
    const confidence = plugin.detect?.(filename, mimeType) ?? 0;
    if (confidence > best.confidence) best = { type: plugin.assetTypes[0] ?? "other", confidence, plugin };
  }
  return best;
}

/** The older way to register: a single `type` names the plug-in, too. */
export function register(plugin: Partial<PluginInput> & { type: string }): void {
  const { type, ...rest } = plugin;
  registerAssetTypePlugin({
    ...rest,
    id: plugin.id || `builtin.${type}`,
    name: plugin.name || plugin.label || type,
    assetTypes: plugin.assetTypes ?? [type],
    extensions: plugin.extensions as string[],
  });
}

export function get(type: string): IAssetTypePlugin | undefined {
  return findPluginsForAssetType(type)[0];
}

export const all = listAssetTypePlugins;
