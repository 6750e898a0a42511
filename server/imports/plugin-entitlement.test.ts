import { expect, test } from "vitest";
import type { UnknownRecord } from "../../common/exact-record.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { getPluginManifest } from "./plugin-entitlement.ts";

const WRITES = ["models:write", "files:write"];
const MANIFESTS: Record<string, UnknownRecord> = {
  local: { permissions: WRITES },
  off: { permissions: WRITES },
  unreleased: { permissions: WRITES },
  reader: { permissions: ["models:write"] },
  remote: { permissions: [...WRITES, "network:fetch"], networkAccess: { allowedDomains: ["*.example.com"] } },
  sly: { permissions: "models:write files:write network:fetch" },
  silent: { permissions: [...WRITES, "network:fetch"] },
};

function entitlement(pluginId: string, permissions?: string[]) {
  const db = openTestLibrary();
  db.exec("INSERT INTO plugin_registry (pluginId, enabled) VALUES ('off', 0), ('remote', 1)");
  const plugins = {
    find: (id: string) => (MANIFESTS[id] ? { manifest: MANIFESTS[id] } : null),
    isReleaseAllowed: (id: string) => id !== "unreleased",
  };
  return getPluginManifest({ db, plugins }, pluginId, permissions);
}

test("a plug-in may import what its manifest covers", () => {
  expect(entitlement("local", WRITES)).toEqual({ allowedDomains: [] });
  expect(entitlement("remote")).toEqual({ allowedDomains: ["*.example.com"] });
});

const refusals: [string, string][] = [
  ["nobody", "Unknown plugin: nobody"],
  ["unreleased", "Plugin is unavailable in this release."],
  ["off", 'Plugin "off" is disabled.'],
  ["reader", 'Plugin "reader" is missing files:write permission.'],
  ["sly", 'Plugin "sly" is missing models:write permission.'],
  ["silent", 'Plugin "silent" has no networkAccess.allowedDomains.'],
];
for (const [pluginId, message] of refusals) {
  test(`a remote import is refused: ${message}`, () => {
    expect(() => entitlement(pluginId)).toThrow(message);
  });
}
