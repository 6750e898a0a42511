import { Failure } from "../../../common/failure.ts";
import { comparePluginVersions } from "../../../common/plugin-platform.ts";
import { checkPluginCompatibility, type InstalledPlugin, normalizeDependencyMap } from "../plugin-compatibility.ts";
import {
  type PluginRelease,
  type PluginReleaseCatalog,
  type ReleaseRequest,
  selectRemotePluginRelease,
} from "./plugin-release-catalog.ts";

/** Everything that a plug-in needs, and what of it is still to be installed. */
interface RemoteDependencyPlan {
  rootId: string;
  channel: string;
  requestedVersion: string;
  /** Each plug-in comes after those that it needs; the wanted one is the last. */
  nodes: DependencyPlanNode[];
}

interface DependencyPlanNode {
  id: string;
  name: string;
  version: string;
  /** What is there already, even when it is switched off or too old. */
  installedVersion: string | null;
  requiredBy: Set<string>;
  dependencies: Record<string, string>;
  permissions: string[];
  /** What is to be installed; null for a plug-in that will do as it is. */
  release: PluginRelease | null;
}

const planError = (message: string, code: string, statusCode = 400) => new Failure(statusCode, message, { code });

/** Works out what has to be installed, and in which order. It takes what is installed and works without another look. */
export function buildRemoteDependencyPlan({
  catalog,
  installedPlugins,
  ...request
}: ReleaseRequest & {
  catalog: PluginReleaseCatalog;
  installedPlugins: readonly InstalledPlugin[];
}): RemoteDependencyPlan {
  const { release, channel } = selectRemotePluginRelease(catalog, request);
  const rootId = request.pluginId;
  const installed = new Map(installedPlugins.map((plugin) => [plugin.id, plugin]));
  const nodes = new Map<string, DependencyPlanNode>();
  /** From the wanted plug-in down to the one that is being looked at. */
  const path: string[] = [];
  resolve(rootId, release.version);
  return { rootId, channel, requestedVersion: request.version, nodes: inInstallOrder(nodes, rootId) };

  function resolve(id: string, requirement: string, parent?: string): void {
    if (path.includes(id)) {
      const message = `Plugin dependency cycle detected: ${[...path, id].join(" -> ")}`;
      throw planError(message, "PLUGIN_DEPENDENCY_CYCLE");
    }
    const node = nodes.get(id) ?? add(id, requirement);
    if (parent) node.requiredBy.add(parent);
    if (!meets(node.version, requirement)) {
      const message = `Plugin dependency version conflict for ${id}: ${node.version} does not satisfy ${requirement}.`;
      throw planError(message, "PLUGIN_DEPENDENCY_VERSION_CONFLICT");
    }
  }

  function add(id: string, requirement: string): DependencyPlanNode {
    const present = installed.get(id);
    const version = String(present?.version || "0.0.0");
    // Whoever asks for a plug-in wants it installed, also once more.
    const willDo = id !== rootId && present && present.enabled !== false && meets(version, requirement);
    return willDo ? addInstalled(present, version) : addRelease(id, requirement);
  }

  function addInstalled({ id, name, dependencies, permissions }: InstalledPlugin, version: string): DependencyPlanNode {
    return addNode({
      id,
      name: String(name || id),
      version,
      installedVersion: version,
      dependencies: normalizeDependencyMap(dependencies),
      permissions: Array.isArray(permissions) ? permissions : [],
      release: null,
    });
  }

  function addRelease(id: string, requirement: string): DependencyPlanNode {
    const plugin = catalog.plugins.find((entry) => entry.id === id);
    const release = plugin?.channels[channel];
    if (!release) {
      const message = `Dependency ${id} is not available in the official ${channel} catalog.`;
      throw planError(message, "PLUGIN_DEPENDENCY_NOT_IN_CATALOG", 404);
    }
    const { version, minAppVersion } = release;
    if (!meets(version, requirement)) {
      const message = `Dependency ${id} requires ${requirement}, but the catalog provides ${version}.`;
      throw planError(message, "PLUGIN_DEPENDENCY_UNSATISFIED");
    }
    checkPluginCompatibility({ id, minAppVersion });
    const present = installed.get(id);
    const node = addNode({
      id,
      name: plugin.name || id,
      version,
      installedVersion: present ? String(present.version || "0.0.0") : null,
      dependencies: normalizeDependencyMap(release.dependencies),
      permissions: plugin.permissions ?? [],
      release,
    });
    path.push(id);
    for (const [dependency, needed] of Object.entries(node.dependencies)) resolve(dependency, needed, id);
    path.pop();
    return node;
  }

  function addNode(node: Omit<DependencyPlanNode, "requiredBy">): DependencyPlanNode {
    const added = { ...node, requiredBy: new Set<string>() };
    nodes.set(node.id, added);
    return added;
  }
}

/** The plan as callers see it: where packages lie, and what they must be, stays on the server. */
export function toPublicRemoteDependencyPlan({ rootId, channel, requestedVersion, nodes }: RemoteDependencyPlan) {
  return {
    ok: true,
    rootId,
    channel,
    requestedVersion: requestedVersion || null,
    installCount: nodes.filter(({ release }) => release).length,
    nodes: nodes.map(({ id, name, version, installedVersion, requiredBy, dependencies, permissions, release }) => ({
      id,
      name,
      version,
      action: release ? "install" : "installed",
      installedVersion,
      requiredBy: [...requiredBy].sort(),
      dependencies,
      permissions,
      bytes: release?.bytes ?? null,
      signatureKeyId: release?.signatureKeyId ?? null,
    })),
  };
}

/** Every requirement asks for a version or a later one. A version that can't be read will do. */
function meets(version: string, requirement: string): boolean {
  return comparePluginVersions(version, requirement) >= 0;
}

function inInstallOrder(nodes: ReadonlyMap<string, DependencyPlanNode>, rootId: string): DependencyPlanNode[] {
  const ordered: DependencyPlanNode[] = [];
  const visited = new Set<string>();
  visit(rootId);
  return ordered;

  /** Plug-ins that are installed already may even need each other. */
  function visit(id: string): void {
    const node = nodes.get(id);
    if (!node || visited.has(id)) return;
    visited.add(id);
    for (const dependency of Object.keys(node.dependencies)) visit(dependency);
    ordered.push(node);
  }
}
