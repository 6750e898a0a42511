import { recordOrEmpty } from "../../common/exact-record.ts";
import type { ReadPluginSignature } from "./packages/plugin-signature-status.ts";
import { normalizePluginCatalogMetadata } from "./plugin-catalog.ts";
import type { InstalledPluginServices } from "./plugin-directory.ts";
import type { DiscoveredPlugin } from "./plugin-discovery.ts";
import { ensureRegistered } from "./plugin-registry.ts";

interface Services extends InstalledPluginServices {
  readPluginSignature: ReadPluginSignature;
}

/** Every plug-in as the page shows it. Its members carry on what the manifest says, of whatever type that is. */
export function listPluginInfo(services: Services) {
  return services.plugins.list().map((plugin) => pluginInfo(services, plugin));
}

function pluginInfo(services: Services, plugin: DiscoveredPlugin) {
  const { id, manifest, dirName, source } = plugin;
  const registered = ensureRegistered(services, plugin);
  const isAllowed = services.plugins.isReleaseAllowed(id);
  const isOn = registered.enabled !== 0;
  const signature = services.readPluginSignature(plugin);
  const metadata = normalizePluginCatalogMetadata(manifest);
  return {
    id,
    name: manifest.name || id,
    version: manifest.version || "1.0.0",
    description: manifest.description || "",
    author: manifest.author || "",
    dirName,
    entryPoint: manifest.entryPoint || "index.js",
    permissions: manifest.permissions || [],
    networkAccess: manifest.networkAccess ?? null,
    dependencies: recordOrEmpty(manifest.dependencies),
    activationEvents: manifest.activationEvents || ["onStartup"],
    enabled: isOn && isAllowed,
    userEnabled: isOn,
    releaseUnavailable: !isAllowed,
    state: registered.lastState,
    lastError: registered.lastError,
    crashCount: registered.crashCount,
    source,
    experimental: manifest.enabledByDefault === false,
    ...signature,
    // What was installed can still be named when its files no longer agree with it.
    ...(signature.signatureStatus === "invalid" && {
      signatureKeyId: registered.signatureKeyId,
      packageFingerprint: registered.packageFingerprint,
    }),
    ...metadata,
    // Only we can vouch for a plug-in, so what another one says of itself doesn't count.
    catalog: source === "builtin" ? metadata.catalog : { featured: false, verified: false, installSource: "local" },
  };
}
