// The program's own channels and formats have to be there first: no plug-in takes their names.
import "./package/package-compatibility.ts";
import "./readiness/channel-readiness.ts";
import { recordOrEmpty } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import { listOf, textOf } from "../../common/product/loose-values.ts";
import { readEntitlement } from "../plugins/plugin-directory.ts";
import type { DiscoveredPlugin } from "../plugins/plugin-discovery.ts";
import type { PluginContributions } from "../plugins/plugin-registry.ts";
import {
  CORE,
  registerProductPackChannel,
  registerProductPackFormat,
  unregisterProductPackOwner,
  type ValidateChannel,
} from "./productpack-registry.ts";
import { evaluatePluginChannel, readPluginChannel } from "./readiness/plugin-channel.ts";

/**
 * The entitlement in a plug-in's manifest must list this before its declarations are even counted.
 * A manifest that declares no ProductPack extensions does without it.
 */
const PERMISSION = "productpack:extend";
/**
 * Exactly 32 channels pass. One more refuses the whole plug-in, formats included, as the lists
 * aren't cut short.
 */
const MAX_CHANNELS = 32;
const MAX_FORMATS = 16;

/** What `server/plugins`, which can't know this room, is handed. */
export const productPackContributions: PluginContributions = {
  apply: applyProductPackPluginContributions,
  clear: clearProductPackPluginContributions,
};

/** Registers the sales channels and package formats of a plug-in as its manifest has them now: all of them, or none. */
export function applyProductPackPluginContributions(plugin: Pick<DiscoveredPlugin, "id" | "manifest">) {
  // Registering passes no `replace`, so without this a second apply of the same plug-in would fail
  // on its own earlier ids. It also drops what the manifest no longer declares.
  clearProductPackPluginContributions(plugin.id);
  try {
    return registerContributions(plugin);
  } catch (error) {
    // Entries go in one by one. If the third channel is refused, the first two are already
    // registered and have to go again.
    clearProductPackPluginContributions(plugin.id);
    throw new Failure(400, (error as Error).message, { code: "PRODUCTPACK_PLUGIN_CONTRIBUTION_INVALID" });
  }
}

export function clearProductPackPluginContributions(pluginId: string) {
  return unregisterProductPackOwner(pluginId);
}

function registerContributions({ id: owner, manifest }: Pick<DiscoveredPlugin, "id" | "manifest">) {
  const declared = recordOrEmpty(manifest.contributes).productPack;
  if (!declared) return { channels: 0, formats: 0 };
  // Nothing of that owner is ever removed.
  if (owner === CORE) throw new Error(`Plugin "${owner}" can't have ProductPack extensions under this name.`);
  if (!readEntitlement(manifest).permissions.includes(PERMISSION)) {
    throw new Error(`Plugin "${owner}" must declare ${PERMISSION}.`);
  }
  const channels = listOf(recordOrEmpty(declared).channels);
  const formats = listOf(recordOrEmpty(declared).formats);
  if (channels.length > MAX_CHANNELS || formats.length > MAX_FORMATS) {
    throw new Error(`Plugin "${owner}" declares too many ProductPack extensions.`);
  }
  const version = textOf(manifest.version);
  // Every channel is read before the first is registered, so a declaration that makes the reading
  // throw stops the loop before it starts.
  for (const channel of channels.map(readPluginChannel)) {
    const { id, label } = channel;
    const evaluate: ValidateChannel = (product, context) => evaluatePluginChannel(channel, product, context);
    // Two channels that come to the same id within one manifest are refused as well. The returned
    // remover isn't kept, because removal goes by owner.
    registerProductPackChannel(id, evaluate, { label, owner, version });
  }
  for (const format of formats.map(recordOrEmpty)) {
    const { schema, majorVersions } = format;
    // Without an array of major versions the registry takes 1. A format with no version of its own
    // gets the plug-in's, and if that is empty too, the registry's "1.0.0".
    registerProductPackFormat(textOf(schema), { majorVersions, owner, version: textOf(format.version) || version });
  }
  return { channels: channels.length, formats: formats.length };
}
