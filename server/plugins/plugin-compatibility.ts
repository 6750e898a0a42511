/*
 * Decides whether a plug-in can run on this platform beside the installed ones, and stops at the
 * first obstacle. checkPluginCompatibility compares the platform version first, then validates the
 * whole dependency map, and only then looks up each dependency, so a malformed entry is told
 * before a missing plug-in. Refusals are made by compatibilityError, and their codes tell the main
 * cases apart.
 */
import { isPlainRecord, recordOrEmpty } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import { trimmed } from "../../common/import-contract-values.ts";
import {
  comparePluginVersions,
  isValidPluginId,
  PLATFORM_VERSION,
  type PluginVersion,
  parsePluginVersion,
} from "../../common/plugin-platform.ts";

/** What a plug-in needs, all of which is there. */
interface CompatibilityReport {
  appVersion: string;
  minAppVersion: string;
  dependencies: string[];
}

/** What a manifest says of itself hasn't been checked. */
export interface InstalledPlugin {
  id: string;
  /** Only false means that it doesn't run. */
  enabled?: boolean;
  name?: unknown;
  /**
   * A missing one counts as 0.0.0 when another plug-in depends on this one.
   */
  version?: unknown;
  dependencies?: unknown;
  permissions?: unknown;
}

function compatibilityError(message: string, code = "PLUGIN_INCOMPATIBLE"): Error {
  return new Failure(400, message, { code });
}

/** Throws the first reason why a plug-in wouldn't run beside those that are installed. */
export function checkPluginCompatibility(
  manifest: unknown,
  {
    appVersion = PLATFORM_VERSION,
    installedPlugins = [],
  }: { appVersion?: string; installedPlugins?: readonly InstalledPlugin[] } = {},
): CompatibilityReport {
  const { id: givenId, minAppVersion, dependencies: givenDependencies } = recordOrEmpty(manifest);
  const id = trimmed(givenId);
  const current = parseVersion(appVersion, "Plivora version");
  // No minimum, or an empty one, means 1.0.0; anything else has to parse, so the text 2.0 is
  // refused.
  const minimum = parseVersion(minAppVersion || "1.0.0", "minAppVersion");
  if (comparePluginVersions(current, minimum) < 0) {
    throw compatibilityError(
      `Plugin "${id || "unknown"}" requires Plivora >= ${minimum.text}; current version is ${current.text}.`,
      "PLUGIN_APP_VERSION_UNSUPPORTED",
    );
  }
  const dependencies = normalizeDependencyMap(givenDependencies);
  // If two plug-ins share an id, the later one is the one found.
  const installed = new Map(installedPlugins.map((plugin) => [plugin.id, plugin]));
  for (const [dependency, requirement] of Object.entries(dependencies)) {
    // Has to come before the lookup: a plug-in that isn't installed yet would otherwise be told as
    // missing instead of as a cycle.
    if (dependency === id) {
      throw compatibilityError(`Plugin "${id}" cannot depend on itself.`, "PLUGIN_DEPENDENCY_CYCLE");
    }
    requireDependency(id, dependency, requirement, installed.get(dependency));
  }
  return { appVersion: current.text, minAppVersion: minimum.text, dependencies: Object.keys(dependencies) };
}

/** Checks the dependencies of a plug-in; answers the least version of each, as it was written. */
export function normalizeDependencyMap(value: unknown, field = "dependencies"): Record<string, string> {
  if (value === undefined || value === null) return {};
  if (!isPlainRecord(value)) throw compatibilityError(`${field} must be an object.`, "PLUGIN_DEPENDENCY_INVALID");
  return Object.fromEntries(
    Object.entries(value).map(([id, requirement]) => {
      if (!isValidPluginId(id)) {
        throw compatibilityError(`${field}.${id} has an invalid plugin id.`, "PLUGIN_DEPENDENCY_INVALID");
      }
      // Called just for its throw; the requirement is handed back with a sign such as >= still on
      // it, and requireDependency parses it again.
      parseVersion(requirement, `${field}.${id}`);
      return [id, trimmed(requirement)];
    }),
  );
}

function requireDependency(
  id: string,
  dependency: string,
  requirement: string,
  plugin: InstalledPlugin | undefined,
): void {
  if (!plugin || plugin.enabled === false) {
    throw compatibilityError(
      `Plugin "${id}" requires installed and enabled plugin "${dependency}".`,
      "PLUGIN_DEPENDENCY_MISSING",
    );
  }
  const required = parseVersion(requirement, `dependency ${dependency}`);
  const present = parseVersion(plugin.version || "0.0.0", `installed dependency ${dependency}`);
  // There is no upper bound: 1.2.0 falls short of 1.3.0, while an equal or later version passes, a
  // new major one included.
  if (comparePluginVersions(present, required) < 0) {
    throw compatibilityError(
      `Plugin "${id}" requires ${dependency} >= ${required.text}; installed version is ${present.text}.`,
      "PLUGIN_DEPENDENCY_UNSATISFIED",
    );
  }
}

/**
 * The field goes into the message, so it has to name the place at fault, such as
 * dependencies.base.
 */
function parseVersion(value: unknown, field: string): PluginVersion {
  const version = parsePluginVersion(value);
  if (!version) throw compatibilityError(`${field} must be a semantic version.`);
  return version;
}
