import { extname, join } from "node:path";
import type { Request, Response } from "express";
import type { UnknownRecord } from "../../common/exact-record.ts";
import { MANIFEST, objectDigest, readBuildManifest } from "../access/build-manifest.ts";
import type { RuntimeIdentityClaim } from "../access/runtime-identity.ts";
import { digest } from "../files/exact-folder.ts";
import { createFileMemory, type LookIntoFile } from "./file-memory.ts";
import {
  afresh,
  checkedFolder,
  inspectPackage,
  type PluginInspection,
  readPackageFile,
  runtimeRefusal,
} from "./packages/package-inspection.ts";
import { APP_ROOT, isShippedConnector, PLUGINS_FOLDER, type PluginDiscovery } from "./plugin-discovery.ts";
import {
  type EvaluatePluginDistribution,
  evaluatePluginDistribution as shippedRule,
} from "./plugin-distribution-policy.ts";

/** What the user is told of a plug-in before its code may run. */
export type PluginRuntimeRecord = Readonly<
  Pick<PluginInspection, "id" | "source" | "directory" | "version" | "entry" | "runtime" | "digest">
>;

/** What the page needs to load the code of a plug-in that may run. */
export interface PluginRuntimeAdmission {
  manifest: Readonly<UnknownRecord>;
  digest: string;
  codeBaseUrl: string;
  securityMode: "trusted-app-code" | "worker-compatible";
}

interface RuntimeTrustOptions {
  discovery: PluginDiscovery;
  /** The folder of the running program. */
  appRoot?: string;
  /** Null when the server runs without the desktop: then nobody can be asked. */
  desktopSession: RuntimeIdentityClaim | null;
  /** Asks the user. Only true counts as a yes. */
  confirm: (plugin: PluginRuntimeRecord) => Promise<unknown>;
  evaluatePluginDistribution?: EvaluatePluginDistribution;
}

export type PluginRuntimeTrust = ReturnType<typeof createPluginRuntimeTrust>;

/** As many as two of the largest packages hold. */
const MAX_REMEMBERED_FILES = 20_000;

/**
 * Decides whether the code of a plug-in may run, and hands it out. It trusts exactly the files that the release or the
 * user has agreed to, until the process ends: one changed byte makes them another package. It is no wall around the
 * code, which can do whatever the page can.
 */
export function createPluginRuntimeTrust({
  discovery,
  appRoot = APP_ROOT,
  desktopSession,
  confirm,
  evaluatePluginDistribution = shippedRule,
}: RuntimeTrustOptions) {
  /** Digests of packages whose code may run. */
  const approved = new Set<string>();
  const questions = new Map<string, Promise<boolean>>();
  const ifChanged = createFileMemory(MAX_REMEMBERED_FILES);
  return { authorize, serve, isReleaseAllowed, releaseDigest };

  /** Lets the code of a plug-in run, or throws. The user is asked only when that is allowed and needed. */
  async function authorize(pluginId: string, { allowConfirmation = false } = {}): Promise<PluginRuntimeAdmission> {
    const { plugin, isVerified } = inspectReleased(pluginId, afresh);
    if (!isVerified && !approved.has(plugin.digest)) {
      const mayAsk = desktopSession !== null && allowConfirmation;
      if (!mayAsk || !(await isConfirmed(plugin))) throw runtimeRefusal("PLUGIN_RUNTIME_CONSENT_REQUIRED");
      if (inspectPackage(discovery, pluginId).digest !== plugin.digest) {
        throw runtimeRefusal("PLUGIN_RUNTIME_CHANGED_DURING_CONSENT");
      }
    }
    approved.add(plugin.digest);
    return {
      manifest: plugin.manifest,
      digest: plugin.digest,
      codeBaseUrl: `/renderer-plugins/${encodeURIComponent(plugin.id)}/${plugin.digest}`,
      securityMode: plugin.runtime === "worker" ? "worker-compatible" : "trusted-app-code",
    };
  }

  /** Answers requests for the code of plug-ins, whose addresses are "/<id>/<digest>/<path in the package>". */
  function serve(req: Request, res: Response): void {
    try {
      const { path, content } = readApprovedFile(req.path);
      res.set("Cache-Control", "no-store").type(extname(path)).send(content);
    } catch {
      // Why is nobody's business who asks for code that may not run.
      res.status(403).json({ error: "PLUGIN_RUNTIME_CODE_DENIED" });
    }
  }

  /** Whether the release runs the plug-in as it is now. The user may still have switched it off. */
  function isReleaseAllowed(pluginId: string): boolean {
    return releaseDigest(pluginId) !== null;
  }

  /** What the plug-in's code is now; null when the release doesn't run it. */
  function releaseDigest(pluginId: string): string | null {
    try {
      return inspectReleased(pluginId, ifChanged).plugin.digest;
    } catch {
      return null; // a package that can't be read can't run either
    }
  }

  function inspectReleased(pluginId: string, lookInto: LookIntoFile) {
    const plugin = inspectPackage(discovery, pluginId, lookInto);
    const isVerified = isVerifiedBuiltin(plugin, lookInto);
    const { allowed, reason } = evaluatePluginDistribution(plugin, { verifiedBuiltin: isVerified });
    if (!allowed) throw runtimeRefusal(reason);
    return { plugin, isVerified };
  }

  /** Whether a package is the connector that belongs to the running build, with exactly the files that were built. */
  function isVerifiedBuiltin(plugin: PluginInspection, lookInto: LookIntoFile): boolean {
    if (!desktopSession || !isShippedConnector(plugin)) return false;
    const folder = `${PLUGINS_FOLDER}/${plugin.dirName}`;
    const { buildId, sourceSha256, version } = desktopSession;
    try {
      if (checkedFolder(join(appRoot, folder)) !== plugin.directory) return false;
      const build = lookInto(join(appRoot, "app", MANIFEST), () => readBuildManifest(appRoot, version));
      if (build.buildId !== buildId || build.sourceSha256 !== sourceSha256) return false;
      const shipped = Object.entries(build.runtimeFiles)
        .filter(([path]) => path.startsWith(`${folder}/`))
        .map(([path, identity]) => [path.slice(folder.length + 1), identity]);
      return objectDigest(Object.fromEntries(shipped)) === objectDigest(plugin.files);
    } catch {
      return false; // a build that can't be read vouches for nothing
    }
  }

  /** Requests for one package share one question. */
  function isConfirmed({ id, source, directory, version, entry, runtime, digest }: PluginInspection): Promise<boolean> {
    const asked = questions.get(digest);
    if (asked) return asked;
    const question = confirm(Object.freeze({ id, source, directory, version, entry, runtime, digest }))
      .then((answer) => answer === true)
      .finally(() => questions.delete(digest));
    questions.set(digest, question);
    return question;
  }

  function readApprovedFile(address: string): { path: string; content: Buffer } {
    const [id, packageDigest, ...segments] = address.split("/").filter(Boolean).map(decodeURIComponent);
    if (!id || !packageDigest || segments.length === 0) throw runtimeRefusal("PLUGIN_RUNTIME_CODE_URL_INVALID");
    const { plugin } = inspectReleased(id, afresh);
    if (packageDigest !== plugin.digest || !approved.has(packageDigest)) {
      throw runtimeRefusal("PLUGIN_RUNTIME_CODE_NOT_APPROVED");
    }
    const path = segments.join("/");
    const inspected = plugin.files[path];
    if (!inspected) throw runtimeRefusal("PLUGIN_RUNTIME_FILE_NOT_APPROVED");
    const content = readPackageFile(plugin.directory, path);
    if (digest(content) !== inspected.sha256) throw runtimeRefusal("PLUGIN_RUNTIME_FILE_CHANGED");
    return { path, content };
  }
}
