import { COLLECTOR_ID, FORBIDDEN_DEFAULT_PERMISSIONS } from "./readers/reader-result.ts";

/** The plug-in for pages that only a seller's login opens. It is installed separately. */
export const ADVANCED_LOGIN_PLUGIN_ID = "productpack-login-collector";

/** What this plug-in keeps its hands off, and which one would be asked for the rest. */
export function describeAdvancedLoginBoundary() {
  return {
    defaultPluginId: COLLECTOR_ID,
    advancedPluginId: ADVANCED_LOGIN_PLUGIN_ID,
    defaultCollector: {
      capturesCookies: false,
      capturesRequestHeaders: false,
      clearsBrowsingData: false,
      rewritesHeaders: false,
      storesPasswordsOrTokens: false,
    },
    advancedCollector: {
      status: "separate-plugin-required",
      reason:
        "Login-state and seller-backoffice collection require explicit user authorization and must not ship inside the default open ProductPack collector.",
      browserPermissions: ["cookies", "webRequest", "declarativeNetRequest", "browsingData"],
    },
  };
}

/** Whether a manifest stays within that boundary. */
export function assertDefaultCollectorBoundary({ permissions = [] }: { permissions?: readonly string[] } = {}) {
  const forbiddenPresent = FORBIDDEN_DEFAULT_PERMISSIONS.filter((permission) => permissions.includes(permission));
  const networkProxyEnabled = permissions.includes("network:proxy");
  return { ok: forbiddenPresent.length === 0 && !networkProxyEnabled, forbiddenPresent, networkProxyEnabled };
}
