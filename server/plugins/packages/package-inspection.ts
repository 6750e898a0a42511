import { lstatSync, statSync } from "node:fs";
import { join, resolve } from "node:path";
import { hasControlCharacter } from "../../../common/control-characters.ts";
import { isPlainRecord, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import {
  isPluginFilePath,
  isPluginModulePath,
  isValidPluginId,
  pluginRuntimeOf,
} from "../../../common/plugin-platform.ts";
import { objectDigest } from "../../access/build-manifest.ts";
import { realPathOf } from "../../files/contained-path.ts";
import { createExactReader, type FileIdentity, type FileMap, identityOf } from "../../files/exact-folder.ts";
import { withAncestors } from "../../files/owned-path-operations.ts";
import type { LookIntoFile } from "../file-memory.ts";
import type { DiscoveredPlugin, PluginDiscovery } from "../plugin-discovery.ts";
import { MAX_PLUGIN_FILE_BYTES, MAX_PLUGIN_PACKAGE_BYTES } from "./package-files.ts";

/** Everything that makes a package this one and no other. */
interface PluginPackageIdentity extends Pick<DiscoveredPlugin, "id" | "source" | "dirName"> {
  /** The real path of the package's folder. */
  directory: string;
  version: string;
  /** The module that the plug-in starts with. */
  entry: string;
  runtime: "worker" | "legacy";
  files: FileMap;
}

export interface PluginInspection extends PluginPackageIdentity {
  manifest: Readonly<UnknownRecord>;
  /** Of the whole identity: it changes with every byte of the package, and when its folder is moved. */
  digest: string;
}

/** A file of a package as it was read; of the manifest, the content as well. */
interface InspectedFile {
  identity: FileIdentity;
  manifest: string | null;
}

const MAX_VERSION_LENGTH = 128;

export const runtimeRefusal = (code: string) => new Failure(403, code, { code });

const packageReader = createExactReader({
  maxEntries: 10_000,
  maxFileBytes: MAX_PLUGIN_FILE_BYTES,
  maxTotalBytes: MAX_PLUGIN_PACKAGE_BYTES,
  isGoodPath: isPluginFilePath,
  refusal: runtimeRefusal,
  codes: {
    path: "PLUGIN_RUNTIME_PATH_INVALID",
    escape: "PLUGIN_RUNTIME_PATH_ESCAPE",
    link: "PLUGIN_RUNTIME_REPARSE",
    folder: "PLUGIN_RUNTIME_DIRECTORY_INVALID",
    file: "PLUGIN_RUNTIME_FILE_INVALID",
    changed: "PLUGIN_RUNTIME_FILE_CHANGED",
    depth: "PLUGIN_RUNTIME_DEPTH_LIMIT",
    entries: "PLUGIN_RUNTIME_FILE_COUNT",
    fileBytes: "PLUGIN_RUNTIME_FILE_LIMIT",
    totalBytes: "PLUGIN_RUNTIME_PACKAGE_LIMIT",
  },
});

/** One file of a package that was inspected. */
export const readPackageFile = packageReader.readExactly;

/** Looks into every file, whether it has changed or not. */
export const afresh: LookIntoFile = (_path, look) => look();

/** Reads the whole package of a plug-in, or throws when it isn't one that could run. */
export function inspectPackage(discovery: PluginDiscovery, pluginId: string, lookInto = afresh): PluginInspection {
  if (!isValidPluginId(pluginId)) throw runtimeRefusal("PLUGIN_RUNTIME_ID_INVALID");
  for (const { dir } of discovery.roots) checkRoot(dir);
  const plugin = discovery.find(pluginId);
  if (!plugin) throw runtimeRefusal("PLUGIN_RUNTIME_NOT_FOUND");

  const directory = checkedFolder(plugin.dir);
  const { files, manifest } = readPackage(directory, lookInto);
  const identity: PluginPackageIdentity = {
    id: pluginId,
    source: plugin.source,
    directory,
    dirName: plugin.dirName,
    version: readVersion(manifest, pluginId),
    entry: readEntry(manifest, files),
    runtime: pluginRuntimeOf(manifest) === "worker" ? "worker" : "legacy",
    files,
  };
  return { ...identity, manifest, digest: objectDigest(identity) };
}

/** The real path of a folder. No link may stand on the way to it, from the root of its volume on. */
export function checkedFolder(folder: string): string {
  // From the top, so that a link is noticed even when what it should lead to is missing.
  for (const path of [...withAncestors(resolve(folder))].reverse()) {
    if (lstatSync(path).isSymbolicLink()) throw runtimeRefusal("PLUGIN_RUNTIME_REPARSE");
  }
  const canonical = realPathOf(folder);
  if (!statSync(canonical).isDirectory()) throw runtimeRefusal("PLUGIN_RUNTIME_DIRECTORY_INVALID");
  return canonical;
}

function checkRoot(folder: string): void {
  try {
    checkedFolder(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error; // without the folder, it holds no plug-ins
  }
}

function readPackage(directory: string, lookInto: LookIntoFile): { files: FileMap; manifest: UnknownRecord } {
  let manifestText: string | null = null;
  const files = packageReader.collectFiles(directory, { identify });
  const names = Object.keys(files);
  if (new Set(names.map((name) => name.toLowerCase())).size < names.length) {
    throw runtimeRefusal("PLUGIN_RUNTIME_DUPLICATE_PATH"); // some systems take both names for one file
  }
  const manifest: unknown = JSON.parse(manifestText ?? "");
  if (!isPlainRecord(manifest)) throw runtimeRefusal("PLUGIN_RUNTIME_MANIFEST_INVALID");
  return { files, manifest };

  function identify(root: string, path: string): FileIdentity {
    const file = lookInto(join(root, path), () => inspectFile(root, path));
    manifestText ??= file.manifest;
    return file.identity;
  }
}

/** The manifest is kept as it was digested: read again, it could be another one. */
function inspectFile(root: string, path: string): InspectedFile {
  const content = readPackageFile(root, path);
  return { identity: identityOf(content), manifest: path === "manifest.json" ? content.toString("utf8") : null };
}

function readVersion({ id, version }: UnknownRecord, pluginId: string): string {
  const isGood =
    id === pluginId &&
    typeof version === "string" &&
    version !== "" &&
    version.length <= MAX_VERSION_LENGTH &&
    !hasControlCharacter(version);
  if (!isGood) throw runtimeRefusal("PLUGIN_RUNTIME_MANIFEST_INVALID");
  return version;
}

function readEntry({ entryPoint }: UnknownRecord, files: FileMap): string {
  if (!isPluginFilePath(entryPoint)) throw runtimeRefusal("PLUGIN_RUNTIME_PATH_INVALID");
  if (!files[entryPoint] || !isPluginModulePath(entryPoint)) throw runtimeRefusal("PLUGIN_RUNTIME_ENTRY_INVALID");
  return entryPoint;
}
