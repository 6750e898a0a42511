import { join } from "node:path";
import type { Express } from "express";
import { createConfigStore } from "../server/core/config.ts";
import { createOutboundHttp } from "../server/core/outbound-http.ts";
import { DEFAULT_PLUGIN_CATALOG_URL } from "../server/core/outside-addresses.ts";
import { createSecretStore } from "../server/core/secret-store.ts";
import { createSignatureReader } from "../server/plugins/packages/plugin-signature-status.ts";
import { createPluginDiscovery, userPluginRoot } from "../server/plugins/plugin-discovery.ts";
import { ensureRegistered } from "../server/plugins/plugin-registry.ts";
import { createPluginRuntimeTrust } from "../server/plugins/plugin-runtime-trust.ts";
import { createPluginSecurity } from "../server/plugins/plugin-security.ts";
import { productPackContributions } from "../server/products/productpack-plugin-contributions.ts";
import { openAssetLibrary, serveToCaller } from "./asset-library.ts";
import { createTestFolder } from "./folders.ts";
import { createSigningKey, writePlugin } from "./plugin-package.ts";

/** Stands over that of a plain plug-in. */
interface Manifest {
  id: string;
  [member: string]: unknown;
}

export type PluginProgramContext = ReturnType<typeof createContext>;
type Routes = (app: Express, ctx: PluginProgramContext) => void;

/**
 * A desktop launch with these routes behind the gate for plug-ins. Its release runs every plug-in but those in `refused`,
 * and its user agrees to each.
 */
export async function openPluginProgram(...routes: readonly Routes[]) {
  const refused = new Set<string>();
  const ctx = createContext(refused);
  const register = (app: Express) => {
    app.use(ctx.pluginSecurity.middleware);
    for (const one of routes) one(app, ctx);
  };
  const ask = await serveToCaller(register);
  return { ...ctx, refused, root: userPluginRoot(ctx.DATA_DIR), ask, addPlugin, runPlugin };

  /** Puts a plug-in where the user's lie, and answers its folder. */
  function addPlugin(manifest: Manifest, files?: Readonly<Record<string, string>>): string {
    return writePlugin(join(userPluginRoot(ctx.DATA_DIR), manifest.id), { manifest, files, key: ctx.key });
  }

  /** Starts a plug-in as the page does; answers a function that asks as the plug-in would. */
  async function runPlugin(manifest: Manifest) {
    addPlugin(manifest);
    ensureRegistered(ctx, ctx.plugins.find(manifest.id)!);
    const { token } = await ctx.pluginSecurity.issueSession(manifest.id, { allowConfirmation: true });
    const headers = { Authorization: `PluginSession ${token}`, "X-Actor-Id": manifest.id };
    return (request: string, body?: object) => ask(request, body, headers);
  }
}

function createContext(refused: ReadonlySet<string>) {
  const library = openAssetLibrary();
  const { db, DATA_DIR, emitEvent } = library;
  const key = createSigningKey();
  const discovery = createPluginDiscovery(DATA_DIR, createTestFolder());
  const pluginRuntimeTrust = createPluginRuntimeTrust({
    discovery,
    desktopSession: {
      schema: "plivora.runtime.v1",
      launchId: "",
      buildId: "",
      version: "",
      sourceSha256: "",
      frontendSha256: "",
    },
    confirm: async () => true,
    evaluatePluginDistribution: (plugin) =>
      refused.has(plugin!.id) ? { allowed: false, reason: "REFUSED" } : { allowed: true, reason: null },
  });
  const plugins = { ...discovery, isReleaseAllowed: pluginRuntimeTrust.isReleaseAllowed };
  const readPluginSignature = createSignatureReader(key.trustedKeys);
  const secretStore = createSecretStore({ dataDir: DATA_DIR, inMemory: true });
  const config = createConfigStore({ configPath: join(DATA_DIR, "config.json"), secretStore });
  return {
    ...library,
    ...config,
    ...createOutboundHttp(config.readConfig),
    key,
    secretStore,
    plugins,
    pluginRuntimeTrust,
    pluginContributions: productPackContributions,
    readPluginSignature,
    pluginSecurity: createPluginSecurity({ db, plugins, pluginRuntimeTrust, readPluginSignature, emitEvent }),
    trustedPluginKeys: key.trustedKeys,
    pluginCatalogUrl: DEFAULT_PLUGIN_CATALOG_URL,
    isMainWindow: () => true,
  };
}
