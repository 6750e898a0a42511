import { expect, test } from "vitest";
import type { InstalledPlugin } from "../plugin-compatibility.ts";
import { buildRemoteDependencyPlan, toPublicRemoteDependencyPlan } from "./plugin-dependency-plan.ts";
import type { PluginReleaseCatalog } from "./plugin-release-catalog.ts";

interface Offer {
  version?: string;
  minAppVersion?: string;
  channel?: "beta";
  needs?: Record<string, string>;
}

function plan(offers: Record<string, Offer>, installedPlugins: InstalledPlugin[] = []) {
  const plugins = Object.entries(offers).map(
    ([id, { version = "1.0.0", channel = "stable", needs, minAppVersion }]) => ({
      id,
      name: id,
      permissions: [`${id}:permission`],
      channels: { [channel]: { version, minAppVersion, dependencies: needs, bytes: 5, signatureKeyId: "key" } },
    }),
  );
  const catalog = { plugins } as unknown as PluginReleaseCatalog;
  const request = { pluginId: "a", channel: "stable", version: "" };
  return toPublicRemoteDependencyPlan(buildRemoteDependencyPlan({ ...request, catalog, installedPlugins }));
}

test("every plug-in comes once, after all that it needs", () => {
  const needs = (...ids: string[]) => ({ needs: Object.fromEntries(ids.map((id) => [id, "1.0.0"])) });
  const { installCount, nodes } = plan({ a: needs("b", "c"), b: needs("d"), c: needs("d"), d: {} });
  expect([installCount, nodes.map(({ id }) => id)]).toEqual([4, ["d", "b", "c", "a"]]);
  expect(nodes[0]).toEqual({
    id: "d",
    name: "d",
    version: "1.0.0",
    action: "install",
    installedVersion: null,
    requiredBy: ["b", "c"],
    dependencies: {},
    permissions: ["d:permission"],
    bytes: 5,
    signatureKeyId: "key",
  });
});

test("what is installed and works is taken as it is, but for the wanted plug-in itself", () => {
  const installed = [
    { id: "a", version: "1.0.0", enabled: true },
    { id: "good", version: "1.5.0", enabled: true, dependencies: { circle: "1.0.0" } },
    { id: "circle", version: "1.0.0", enabled: true, dependencies: { good: "1.0.0" } },
    { id: "off", version: "1.0.0", enabled: false },
    { id: "old", version: "0.9.0", enabled: true },
    { id: "odd", version: "1.0", enabled: true },
  ];
  const needs = { good: ">=1.0.0", circle: "1.0.0", off: "1.0.0", old: "1.0.0", odd: "9.0.0" };
  const { nodes } = plan({ a: { needs }, off: {}, old: {} }, installed);
  expect(nodes.map(({ id, action, installedVersion }) => [id, action, installedVersion])).toEqual([
    ["circle", "installed", "1.0.0"],
    ["good", "installed", "1.5.0"],
    ["off", "install", "1.0.0"],
    ["old", "install", "0.9.0"],
    ["odd", "installed", "1.0"],
    ["a", "install", "1.0.0"],
  ]);
});

const refusals: [code: string, offers: Record<string, Offer>, message: string][] = [
  [
    "PLUGIN_DEPENDENCY_CYCLE",
    { a: { needs: { b: "1.0.0" } }, b: { needs: { a: "1.0.0" } } },
    "Plugin dependency cycle detected: a -> b -> a",
  ],
  [
    "PLUGIN_DEPENDENCY_VERSION_CONFLICT",
    { a: { needs: { b: "1.0.0", c: "1.0.0" } }, b: {}, c: { needs: { b: "^2.0.0" } } },
    "Plugin dependency version conflict for b: 1.0.0 does not satisfy ^2.0.0.",
  ],
  [
    "PLUGIN_DEPENDENCY_NOT_IN_CATALOG",
    { a: { needs: { b: "1.0.0" } }, b: { channel: "beta" } },
    "Dependency b is not available in the official stable catalog.",
  ],
  [
    "PLUGIN_DEPENDENCY_UNSATISFIED",
    { a: { needs: { b: ">=2.0.0" } }, b: {} },
    "Dependency b requires >=2.0.0, but the catalog provides 1.0.0.",
  ],
  [
    "PLUGIN_APP_VERSION_UNSUPPORTED",
    { a: { minAppVersion: "3.0.0" } },
    'Plugin "a" requires Plivora >= 3.0.0; current version is 2.0.0.',
  ],
];
test.each(refusals)("a plan is refused: %s", (code, offers, message) => {
  expect(() => plan(offers)).toThrow(expect.objectContaining({ code, message }));
});
