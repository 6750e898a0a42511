import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { isPlainRecord, type UnknownRecord } from "../../common/exact-record.ts";
import { isValidPluginId, pluginIdOf } from "../../common/plugin-platform.ts";
import { builtFolder } from "../files/built.ts";
import { whenScannedSync } from "../files/held-files.ts";
import { createFileMemory } from "./file-memory.ts";

/** One folder that holds a plug-in. */
export interface DiscoveredPlugin {
  id: string;
  /** As it stands on the disk: nothing but the id was checked. */
  manifest: Readonly<UnknownRecord>;
  dir: string;
  manifestPath: string;
  source: PluginSource;
  /** The folder's own name, which may differ from the id. */
  dirName: string;
}

/** Installed by the user, or part of this program. */
type PluginSource = "user" | "builtin";

export interface PluginDiscovery {
  /** Where plug-ins lie. Those of the user stand in for built-in ones with the same id. */
  readonly roots: readonly { readonly dir: string; readonly source: PluginSource }[];
  /** Every plug-in, in the order of their ids. */
  list(): DiscoveredPlugin[];
  find(pluginId: unknown): DiscoveredPlugin | null;
}

/** The program's own folder, whose built-in plug-ins lie in it as the user's lie in the data folder. */
export const APP_ROOT = fileURLToPath(builtFolder);
export const PLUGINS_FOLDER = "renderer-plugins";

/** Where the user's plug-ins lie. */
export const userPluginRoot = (dataDir: string) => join(dataDir, PLUGINS_FOLDER);

/** Folders that an installation works in; whole plug-ins may lie there, old ones and half-copied ones. */
const INSTALLER_FOLDER = /^(\.__|__tmp_)/;
const MAX_REMEMBERED_MANIFESTS = 1000;

/** Looks which plug-ins there are, each time anew: an installed or removed one counts at once. */
export function createPluginDiscovery(dataDir: string, appRoot = APP_ROOT): PluginDiscovery {
  const roots = [
    { dir: userPluginRoot(dataDir), source: "user" },
    { dir: join(appRoot, PLUGINS_FOLDER), source: "builtin" },
  ] as const;
  const lookInto = createFileMemory(MAX_REMEMBERED_MANIFESTS);
  return { roots, list, find };

  function list(): DiscoveredPlugin[] {
    const found = new Map<string, DiscoveredPlugin>();
    for (const root of roots) {
      for (const dirName of listFolders(root.dir)) {
        if (INSTALLER_FOLDER.test(dirName)) continue;
        const plugin = readPlugin({ ...root, dirName });
        if (plugin && (!found.has(plugin.id) || isShippedConnector(plugin))) found.set(plugin.id, plugin);
      }
    }
    return [...found.values()].sort((one, other) => one.id.localeCompare(other.id));
  }

  function find(pluginId: unknown): DiscoveredPlugin | null {
    if (!isValidPluginId(pluginId)) return null;
    return list().find(({ id }) => id === pluginId) ?? null;
  }

  /** A folder whose manifest is missing, damaged or without a good id holds no plug-in. */
  function readPlugin(place: { dir: string; source: PluginSource; dirName: string }): DiscoveredPlugin | null {
    const dir = join(place.dir, place.dirName);
    const manifestPath = join(dir, "manifest.json");
    try {
      const manifest: unknown = lookInto(manifestPath, () =>
        JSON.parse(whenScannedSync(() => readFileSync(manifestPath, "utf8"))),
      );
      const id = pluginIdOf(manifest);
      if (!isPlainRecord(manifest) || !isValidPluginId(id)) return null;
      return { id, manifest, dir, manifestPath, source: place.source, dirName: place.dirName };
    } catch {
      return null;
    }
  }
}

/** The one built-in plug-in that no plug-in of the user can stand in for. */
export function isShippedConnector({ id, source, dirName }: Pick<DiscoveredPlugin, "id" | "source" | "dirName">) {
  return source === "builtin" && id === "makerworld" && dirName === "makerworld";
}

/** What installations and removals have left in the user's folder for plug-ins, or are still at work with. */
export function listInstallerFolders(root: string): string[] {
  return listFolders(root).filter((name) => INSTALLER_FOLDER.test(name));
}

function listFolders(root: string): string[] {
  try {
    return readdirSync(root, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map((entry) => entry.name);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
    throw error;
  }
}
