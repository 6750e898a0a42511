import type { DiscoveredPlugin } from "./plugin-discovery.ts";

/** Which plug-ins this release runs. `verifiedBuiltin`: the package was shipped with it and is unchanged. */
export type EvaluatePluginDistribution = (
  plugin: Pick<DiscoveredPlugin, "id" | "source"> | null,
  options?: { verifiedBuiltin?: boolean },
) => DistributionDecision;

type DistributionDecision = { allowed: true; reason: null } | { allowed: false; reason: string };

const ALLOWED = Object.freeze({ allowed: true, reason: null });
const REFUSED = Object.freeze({ allowed: false, reason: "PLUGIN_NOT_AVAILABLE_IN_RELEASE" });

/** The rule of this release: its own connector alone. What the user has switched on or off is another question. */
export const evaluatePluginDistribution: EvaluatePluginDistribution = (plugin, { verifiedBuiltin = false } = {}) => {
  const isConnector = plugin?.id === "makerworld" && plugin.source === "builtin";
  return isConnector && verifiedBuiltin === true ? ALLOWED : REFUSED;
};
