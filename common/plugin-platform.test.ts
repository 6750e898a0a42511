/*
 * Checks the rules for plug-ins that work on plain texts: the order of versions, the hosts a
 * pattern covers, the id made from a name and the paths a plug-in may start with.
 */
import { expect, test } from "vitest";
import { comparePluginVersions, isPluginModulePath, matchesDomainPattern, pluginIdOf } from "./plugin-platform.ts";

/**
 * The last two rows are equal for different reasons: an operator and build data don't count, while
 * "1.2" can't be read at all.
 */
const versions: [one: string, other: string, order: number][] = [
  ["1.10.0", "1.9.9", 1],
  ["1.0.0", "1.0.0-rc.1", 1],
  ["1.0.0-alpha", "1.0.0-alpha.1", -1],
  ["1.0.0-alpha.1", "1.0.0-alpha.beta", -1],
  ["1.0.0-2", "1.0.0-10", -1],
  [">= 1.2.0", "1.2.0+5", 0],
  ["1.2", "9.9.9", 0],
];
test.each(versions)("of the versions %s and %s, the order is %i", (one, other, order) => {
  expect(comparePluginVersions(one, other)).toBe(order);
  // Zero is kept apart because `-order` would be -0, which `toBe` tells from 0.
  expect(comparePluginVersions(other, one)).toBe(order === 0 ? 0 : -order);
});

test("a domain covers its subdomains only with an asterisk, and never a neighbour with the same ending", () => {
  const allowed = ["example.test", "a.b.EXAMPLE.test"].map((host) => matchesDomainPattern(host, "*.example.test"));
  const refused = [
    matchesDomainPattern("badexample.test", "*.example.test"),
    matchesDomainPattern("shop.example.test", "example.test"),
    matchesDomainPattern("", "*"),
  ];
  expect([...allowed, ...refused]).toEqual([true, true, false, false, false]);
});

test("a plug-in without an id is called after its name", () => {
  // Each character outside the permitted set becomes one hyphen, hence two for "模型".
  const manifests = [{ id: "own", name: "Other" }, { name: "My Tool 2" }, { name: "模型" }, {}, null];
  expect(manifests.map(pluginIdOf)).toEqual(["own", "my-tool-2", "--", undefined, undefined]);
});

test("a plug-in starts only with a script of its own", () => {
  const paths = [
    "lib/main.MJS",
    "./main.js",
    "../main.js",
    "/main.js",
    "c:/main.js",
    "a\\main.js",
    "main.js?x",
    "a.ts",
  ];
  expect(paths.filter(isPluginModulePath)).toEqual(["lib/main.MJS"]);
});
