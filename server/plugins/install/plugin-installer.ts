import { existsSync } from "node:fs";
import { join } from "node:path";
import type { EventActor } from "../../../common/asset-events.ts";
import type { EmitEvent } from "../../core/event-bus.ts";
import type { AuditLog } from "../../core/logs.ts";
import { renameWhenFreeSync } from "../../files/held-files.ts";
import { createJobRunner } from "../../files/worker-jobs.ts";
import type { StagedPackage } from "../packages/package-staging.ts";
import type { PackageJobs } from "../packages/package-worker.ts";
import type { TrustedKeys } from "../packages/trusted-keys.ts";
import { checkPluginCompatibility } from "../plugin-compatibility.ts";
import { type InstalledPluginServices, listInstalledPlugins } from "../plugin-directory.ts";
import { userPluginRoot } from "../plugin-discovery.ts";
import { clearPluginRuntimeRegistrations, type PluginContributions, registerInstalled } from "../plugin-registry.ts";
import { backupFolder, discard, inWorkFolder } from "./installer-folders.ts";

export interface InstallerServices extends InstalledPluginServices {
  DATA_DIR: string;
  trustedPluginKeys: TrustedKeys;
  pluginContributions: PluginContributions;
  auditLog: AuditLog;
  emitEvent: EmitEvent;
}

/** Chosen by the user, or taken from the release catalogue. */
type InstallSource = "user" | "remote";

/** Checks and copies packages while the server goes on answering. */
const runPackageJob = createJobRunner<PackageJobs>("server/plugins/packages/package-worker");

/** Installs the plug-in of a folder or an archive, or a new version of it. */
export async function installPluginPackage(services: InstallerServices, sourcePath: string, actor?: EventActor) {
  return inWorkFolder(userPluginRoot(services.DATA_DIR), async (folder) => {
    const staged = await stagePlugin(services, { sourcePath, folder: join(folder, "package") });
    const [installed] = await installStaged(services, [staged], "user", actor);
    return installed!;
  });
}

/** Makes every check of an installation, and answers what would be installed and which permissions it wants. */
export async function inspectPluginPackage(services: InstallerServices, sourcePath: string) {
  return inWorkFolder(userPluginRoot(services.DATA_DIR), async (folder) => {
    const staged = await stagePlugin(services, { sourcePath, folder: join(folder, "package") });
    checkPluginCompatibility(staged.manifest, { installedPlugins: listInstalledPlugins(services) });
    return { ...describe(staged, "user"), permissions: staged.manifest.permissions || [] };
  });
}

/** Checks a package and copies it to a new folder, from which it can be installed. */
export function stagePlugin(
  { trustedPluginKeys }: Pick<InstallerServices, "trustedPluginKeys">,
  request: { sourcePath: string; folder: string; expectedPluginId?: string },
): Promise<StagedPackage> {
  return runPackageJob("stagePackage", { ...request, trustedKeys: trustedPluginKeys });
}

/**
 * Installs packages that build on one another, in that order: all of them, or none. The user's data and keys stay as
 * they are.
 */
export async function installStaged(
  services: InstallerServices,
  packages: readonly StagedPackage[],
  source: InstallSource,
  actor?: EventActor,
) {
  const replaced = putInPlace(services, packages);
  const results = packages.map((staged) => describe(staged, source));
  for (const { ok, pluginId, ...after } of results) {
    const { name, signatureStatus } = after;
    services.auditLog(actor, "PLUGIN_INSTALL", "plugins", pluginId, undefined, after);
    services.emitEvent("system.plugin_installed", "user", actor?.id, { pluginId, name, source, signatureStatus });
  }
  for (const folder of replaced) await discard(folder);
  return results;
}

/**
 * Moves the packages to where plug-ins lie; answers where the versions before them are now. It doesn't wait for anything,
 * so nobody sees a state in between. What a kill leaves of it, the next start brings in order.
 */
function putInPlace(services: InstallerServices, packages: readonly StagedPackage[]): string[] {
  const { db } = services;
  const root = userPluginRoot(services.DATA_DIR);
  const moves: { from: string; to: string }[] = [];
  const replaced: string[] = [];
  try {
    db.transaction(() => {
      for (const staged of packages) {
        // Asked now, since the package may need one that was installed right before it.
        checkPluginCompatibility(staged.manifest, { installedPlugins: listInstalledPlugins(services) });
        clearPluginRuntimeRegistrations(services, staged.pluginId);
        registerInstalled(db, staged);
        const place = join(root, staged.pluginId);
        if (existsSync(place)) {
          const backup = backupFolder(root, staged.pluginId);
          move(place, backup);
          replaced.push(backup);
        }
        move(staged.folder, place);
      }
    }).immediate();
  } catch (error) {
    moveBack();
    throw error;
  }
  return replaced;

  function move(from: string, to: string): void {
    renameWhenFreeSync(from, to);
    moves.push({ from, to });
  }

  function moveBack(): void {
    try {
      for (const { from, to } of moves.reverse()) renameWhenFreeSync(to, from);
    } catch (error) {
      // What had to make room is still there, and the next start brings it back.
      console.error("[PluginInstall] Remote dependency rollback failed:", (error as Error).message);
    }
  }
}

function describe({ pluginId, manifest, ...staged }: StagedPackage, source: InstallSource) {
  const { signatureStatus, signatureKeyId, packageFingerprint } = staged;
  const { name, version } = manifest;
  return { ok: true, pluginId, name, version, source, signatureStatus, signatureKeyId, packageFingerprint };
}
