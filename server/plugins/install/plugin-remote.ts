/*
 * Installs plug-ins from a release host: it loads the catalogue, has a plan made against what is
 * installed, downloads the packages, stages them and hands them over to be put in place together.
 * Everything up to that last step happens in a work folder, so a failed download or check leaves
 * the installed plug-ins as they were. The catalogue's size, digest and dependencies are each
 * compared with the package that really arrived. The order of the plan is kept throughout, since a
 * package may need the one before it.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { EventActor } from "../../../common/asset-events.ts";
import { Failure } from "../../../common/failure.ts";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import { digestFile } from "../../files/file-digest.ts";
import { MAX_PLUGIN_PACKAGE_BYTES } from "../packages/package-files.ts";
import type { StagedPackage } from "../packages/package-staging.ts";
import { normalizeDependencyMap } from "../plugin-compatibility.ts";
import { listInstalledPlugins } from "../plugin-directory.ts";
import { userPluginRoot } from "../plugin-discovery.ts";
import { inWorkFolder } from "./installer-folders.ts";
import { buildRemoteDependencyPlan, toPublicRemoteDependencyPlan } from "./plugin-dependency-plan.ts";
import { type InstallerServices, installStaged, stagePlugin } from "./plugin-installer.ts";
import {
  assertOfficialPluginPackageUrl,
  catalogTooLarge,
  PLUGIN_CATALOG_MAX_BYTES,
  type PluginRelease,
  type PluginReleaseCatalog,
  parseRemotePluginCatalog,
  type ReleaseRequest,
} from "./plugin-release-catalog.ts";

interface ReleaseHost extends Pick<OutboundHttp, "httpGet" | "downloadToFile"> {
  /** Lists the releases; their packages lie on the same host. */
  pluginCatalogUrl: string;
}

/**
 * The status is 502 unless told otherwise, as most of these failures lie with the host and not
 * with the request.
 */
const remoteFailure = (message: string, code: string, statusCode = 502) => new Failure(statusCode, message, { code });

/** What the release host offers now. */
export async function fetchRemotePluginCatalog({
  httpGet,
  pluginCatalogUrl,
}: Pick<ReleaseHost, "httpGet" | "pluginCatalogUrl">): Promise<PluginReleaseCatalog> {
  const headers = { Accept: "application/json", "User-Agent": "Plivora-Plugin-Center/1.0" };
  const request = httpGet(pluginCatalogUrl, { headers, maxBytes: PLUGIN_CATALOG_MAX_BYTES });
  // An answer that is too large gives the same error here as in the parser, so callers see one
  // code for both. Other failures of the request become a 502 with their own message.
  const { status, body } = await request.catch((error: NodeJS.ErrnoException) => {
    throw error.code === "RESPONSE_TOO_LARGE" ? catalogTooLarge() : new Failure(502, error.message);
  });
  if (status !== 200) {
    throw remoteFailure(`Remote plugin catalog returned HTTP ${status}.`, "PLUGIN_CATALOG_UNAVAILABLE");
  }
  return parseRemotePluginCatalog(body);
}

/** What has to be installed for a plug-in of the release host, by a fresh look at its catalogue. */
export async function planRemoteInstall(services: InstallerServices & ReleaseHost, request: ReleaseRequest) {
  const catalog = await fetchRemotePluginCatalog(services);
  // The catalogue and the installed plug-ins come after the spread, so nothing in the request can
  // replace them.
  return buildRemoteDependencyPlan({ ...request, catalog, installedPlugins: listInstalledPlugins(services) });
}

/** Installs a plug-in of the release host with everything that it needs, or nothing at all. */
export async function installRemotePlugin(
  services: InstallerServices & ReleaseHost,
  request: ReleaseRequest,
  actor?: EventActor,
) {
  const plan = await planRemoteInstall(services, request);
  // Plug-ins that will do as they are have no release and drop out. From b (installed), c and a,
  // with a wanted, c and a remain in that order. The list is never empty, because the wanted
  // plug-in gets a release even when it is installed already.
  const wanted = plan.nodes.flatMap(({ id, release }) => (release ? [{ id, release }] : []));
  const installed = await inWorkFolder(userPluginRoot(services.DATA_DIR), async (folder) => {
    // All downloads come before the first staging, so a package that can't be had ends the
    // installation early.
    for (const { id, release } of wanted) await downloadRelease(services, release, join(folder, `${id}.zip`));
    const packages: StagedPackage[] = [];
    for (const { id, release } of wanted) {
      const sourcePath = join(folder, `${id}.zip`);
      // The expected id goes along, since the file was chosen by its entry in the catalogue and
      // the package has a manifest of its own.
      const staged = await stagePlugin(services, { sourcePath, folder: join(folder, id), expectedPluginId: id });
      // This has to be settled before anything is installed: the plan knows only the dependencies
      // that the catalogue told.
      requireSameDependencies(staged, release);
      packages.push(staged);
    }
    // Called within the work folder's callback, because the staged packages are moved out of that
    // folder.
    return installStaged(services, packages, "remote", actor);
  });
  const root = installed.at(-1)!; // the plan ends with the plug-in that was asked for
  // The version comes from the manifest of the installed package, while channel and digest come
  // from the plan.
  return {
    ...root,
    channel: plan.channel,
    releaseVersion: root.version,
    packageSha256: wanted.at(-1)!.release.sha256,
    installedPlugins: installed.map(({ pluginId }) => pluginId),
    dependencyPlan: toPublicRemoteDependencyPlan(plan),
  };
}

async function downloadRelease(
  { downloadToFile, pluginCatalogUrl }: ReleaseHost,
  { packageUrl, bytes, sha256 }: PluginRelease,
  path: string,
): Promise<void> {
  // The host is taken from the catalogue's own address, so a catalogue can't send the download to
  // a different one.
  const { hostname } = new URL(pluginCatalogUrl);
  const address = assertOfficialPluginPackageUrl(packageUrl, hostname);
  // Refused by the size that the catalogue claims, before anything is loaded.
  if (bytes > MAX_PLUGIN_PACKAGE_BYTES) {
    const message = "Remote plugin package exceeds the Plivora package limit.";
    throw remoteFailure(message, "PLUGIN_PACKAGE_TOO_LARGE", 400);
  }
  await downloadToFile(address, path, {
    retries: 2,
    maxBytes: bytes,
    // The check refuses an address by throwing; its return value isn't needed here.
    validateUrl: (url) => void assertOfficialPluginPackageUrl(url, hostname),
  });
  // The limit above stops a file that is too long, but one that is too short shows only here: 99
  // bytes where the catalogue says 100 are refused.
  if ((await stat(path)).size !== bytes) {
    const message = "Downloaded plugin package size does not match the remote catalog.";
    throw remoteFailure(message, "PLUGIN_PACKAGE_SIZE_MISMATCH");
  }
  // An exact comparison of texts, which works because the catalogue's digest was put in lower
  // case.
  if ((await digestFile(path)) !== sha256) {
    const message = "Downloaded plugin package SHA-256 does not match the remote catalog.";
    throw remoteFailure(message, "PLUGIN_PACKAGE_HASH_MISMATCH");
  }
}

/** The plan went by what the catalogue says, so the package may not need anything else. */
function requireSameDependencies({ manifest }: StagedPackage, release: PluginRelease): void {
  // Sorting the pairs makes the order of writing irrelevant: a before b equals b before a. A
  // different version text for the same id still counts as a difference.
  const sorted = (dependencies: unknown, field?: string) =>
    JSON.stringify(Object.entries(normalizeDependencyMap(dependencies, field)).sort());
  if (sorted(manifest.dependencies) === sorted(release.dependencies, "catalog dependencies")) return;
  const message = "Plugin dependency metadata does not match the signed package manifest.";
  throw remoteFailure(message, "PLUGIN_DEPENDENCY_METADATA_MISMATCH", 400);
}
