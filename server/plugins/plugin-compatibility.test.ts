/*
 * Checks the compatibility rules against one fixed set of installed plug-ins: the report when all
 * is well, and the text and code of each refusal. No app version is passed in, so the platform's
 * own applies and the expected results name it as 2.0.0; a new platform version means changing
 * them.
 */
import { expect, test } from "vitest";
import { checkPluginCompatibility } from "./plugin-compatibility.ts";

/**
 * Each entry but base stands for a case: one switched off, one without a version, and one whose
 * version isn't semantic.
 */
const INSTALLED = [
  { id: "base", version: "1.2.0" },
  { id: "off", version: "1.0.0", enabled: false },
  { id: "undated" },
  { id: "odd", version: "1.0" },
];
const check = (manifest: object) => checkPluginCompatibility({ id: "p", ...manifest }, { installedPlugins: INSTALLED });

test("a plug-in fits when the platform and all that it needs are new enough", () => {
  expect(check({})).toEqual({ appVersion: "2.0.0", minAppVersion: "1.0.0", dependencies: [] });
  // A sign before a version is dropped and the rest taken as the least version, so =1.1.0 is met
  // by 1.2.0. The release 2.0.0 ranks above 2.0.0-beta.
  expect(check({ minAppVersion: "^2.0.0-beta", dependencies: { base: "=1.1.0" } })).toEqual({
    appVersion: "2.0.0",
    minAppVersion: "2.0.0-beta",
    dependencies: ["base"],
  });
});

const refused: [manifest: object, message: string, code: string][] = [
  [
    { minAppVersion: "2.0.1" },
    'Plugin "p" requires Plivora >= 2.0.1; current version is 2.0.0.',
    "PLUGIN_APP_VERSION_UNSUPPORTED",
  ],
  [{ minAppVersion: "2.0" }, "minAppVersion must be a semantic version.", "PLUGIN_INCOMPATIBLE"],
  [{ dependencies: ["base"] }, "dependencies must be an object.", "PLUGIN_DEPENDENCY_INVALID"],
  [
    { dependencies: { "bad id!": "1.0.0" } },
    "dependencies.bad id! has an invalid plugin id.",
    "PLUGIN_DEPENDENCY_INVALID",
  ],
  [{ dependencies: { base: "latest" } }, "dependencies.base must be a semantic version.", "PLUGIN_INCOMPATIBLE"],
  [{ dependencies: { p: "1.0.0" } }, 'Plugin "p" cannot depend on itself.', "PLUGIN_DEPENDENCY_CYCLE"],
  [
    { dependencies: { off: "1.0.0" } },
    'Plugin "p" requires installed and enabled plugin "off".',
    "PLUGIN_DEPENDENCY_MISSING",
  ],
  [
    { dependencies: { base: ">=1.3.0" } },
    'Plugin "p" requires base >= 1.3.0; installed version is 1.2.0.',
    "PLUGIN_DEPENDENCY_UNSATISFIED",
  ],
  [
    { dependencies: { undated: "0.0.1" } },
    'Plugin "p" requires undated >= 0.0.1; installed version is 0.0.0.',
    "PLUGIN_DEPENDENCY_UNSATISFIED",
  ],
  [{ dependencies: { odd: "1.0.0" } }, "installed dependency odd must be a semantic version.", "PLUGIN_INCOMPATIBLE"],
];
test.each(refused)("a plug-in with %j is refused", (manifest, message, code) => {
  expect(() => check(manifest)).toThrow(expect.objectContaining({ message, code, statusCode: 400 }));
});
