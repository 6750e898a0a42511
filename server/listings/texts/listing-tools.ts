import { existsSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { Failure } from "../../../common/failure.ts";
import type { PluginDiscovery } from "../../plugins/plugin-discovery.ts";
import type { PluginRuntimeTrust } from "../../plugins/plugin-runtime-trust.ts";

/** What the add-on that writes listings offers. */
export interface ListingTools {
  translateAsync(name: string, options: { useLLM: unknown }): Promise<Translation>;
  assessRisk(name: string): unknown;
  generateTitle(product: ProductFacts): string;
  generateDescription(product: ProductFacts): string;
}

/** A model's name in Chinese. Callers get all of it, whatever else it holds. */
export interface Translation {
  chinese?: string;
  /** One that the name holds. */
  brand?: string;
  /** Of using that brand. */
  risk?: unknown;
  /** How the name was translated. */
  tier?: number;
}

/** Passed on as whoever asks gives them. */
export interface ProductFacts {
  sku: string;
  name: string;
  material: unknown;
  weight: unknown;
  dimensions?: unknown;
  printTime?: unknown;
  support?: unknown;
  triangles?: unknown;
  cost?: unknown;
}

/** What the loader needs to know of plug-ins. */
interface AddOnPlaces {
  plugins: Pick<PluginDiscovery, "roots" | "find">;
  pluginRuntimeTrust: Pick<PluginRuntimeTrust, "authorize">;
}

const ADD_ON = "xianyu-lister";
/** Where both have an operation of one name, that of the second counts. */
const MODULES = ["copywriter.js", "translator.js"];

const notInstalled = () => new Failure(503, "The optional xianyu-lister plugin is not installed.");

/** Answers a function that loads the add-on when it is first needed. */
export function createListingToolsLoader({ plugins, pluginRuntimeTrust }: AddOnPlaces) {
  let loading: Promise<ListingTools> | undefined;
  return function loadLegacyListingTools(): Promise<ListingTools> {
    loading ??= load().catch((error) => {
      loading = undefined; // it may be installed by the next time
      throw error;
    });
    return loading;
  };

  async function load(): Promise<ListingTools> {
    for (const { dir, source } of plugins.roots) {
      const folder = join(dir, ADD_ON);
      const modules = MODULES.map((module) => join(folder, module));
      if (modules.every((module) => existsSync(module)) && (source === "builtin" || (await mayRun(folder)))) {
        return importTools(modules);
      }
    }
    throw notInstalled();
  }

  /** Whether the user's own copy may run, which can do in here whatever the server can. */
  async function mayRun(folder: string): Promise<boolean> {
    if (plugins.find(ADD_ON)?.dir !== folder) return false; // what is asked about must be what is loaded
    try {
      await pluginRuntimeTrust.authorize(ADD_ON, { allowConfirmation: true });
      return true;
    } catch {
      return false;
    }
  }
}

async function importTools(modules: readonly string[]): Promise<ListingTools> {
  // A module that couldn't be loaded is never read again under the same address.
  const addresses = modules.map((module) => `${pathToFileURL(module)}?${Date.now()}`);
  const [copywriter, translator] = await Promise.all(addresses.map((address) => import(address)));
  return { ...copywriter, ...translator };
}
