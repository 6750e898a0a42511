import { PLATFORM_VERSION } from "../../common/plugin-platform.ts";

export { ASSET_API_CONTRACT, ASSET_IMPORT_CONTRACT, ASSET_REMOTE_CONTRACT } from "../../common/asset-contracts.ts";
export {
  comparePluginVersions,
  matchesDomainPattern,
  PLATFORM_VERSION,
  PLUGIN_FAILURE_THRESHOLD,
} from "../../common/plugin-platform.ts";
export { PLUGIN_API_VERSION, PlivoraAPI } from "./host-api/plivora-api.ts";
export { PlivoraPlugin } from "./plivora-plugin.ts";
export { PluginLoader } from "./plugin-loader.ts";
export { PluginManager, pluginManager } from "./plugin-manager.ts";
export { ALL_PERMISSIONS, parseManifest } from "./plugin-manifest.ts";
export { PluginRegistry } from "./plugin-registry.ts";

/** The name that older plug-ins know it by. */
export const APP_VERSION = PLATFORM_VERSION;
