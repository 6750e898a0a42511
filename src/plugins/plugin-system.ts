import { PLATFORM_VERSION } from "../../common/plugin-platform.ts";

export { ASSET_API_CONTRACT, ASSET_IMPORT_CONTRACT, ASSET_REMOTE_CONTRACT } from "../../common/asset-contracts.ts";
export {
  comparePluginVersions,
  matchesDomainPattern,
  PLATFORM_VERSION,
  PLUGIN_FAILURE_THRESHOLD,
} from "../../common/plugin-platform.ts";
export { ALL_PERMISSIONS, parseManifest } from "./plugin-manifest.ts";

/** The name that older plug-ins know it by. */
export const APP_VERSION = PLATFORM_VERSION;
/** The version of what a plug-in can call. */
export const PLUGIN_API_VERSION = "2.0";
