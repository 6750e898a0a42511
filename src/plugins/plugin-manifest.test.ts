/*
 * Checks `parseManifest` from both sides: what a sparse but valid manifest is completed to, and
 * which message a faulty one is refused with. The faulty ones are made by spreading a small change
 * over the valid `MANIFEST`.
 */
import { expect, test } from "vitest";
import { parseManifest } from "./plugin-manifest.ts";

/**
 * Has just what is required. The id is left out and derived from the name: "Auto Tagger" becomes
 * "auto-tagger".
 */
const MANIFEST = { manifestVersion: 3, name: "Auto Tagger", version: "1.0.0", entryPoint: "main.js" };

test("a manifest gets what it leaves out, and keeps only what is known", () => {
  // Passed as text, so that the JSON branch is covered as well. The unknown permission and
  // `homepage` must vanish without an error, and the short form `"worker"` must become an object.
  const manifest = parseManifest(
    JSON.stringify({
      ...MANIFEST,
      permissions: ["network:fetch", "models:admin"],
      networkAccess: { allowedDomains: ["Example.TEST", "*"] },
      runtime: "worker",
      tools: [{ name: "tag", description: "Tags" }],
      homepage: "https://example.test",
    }),
  );
  expect(manifest).toEqual({
    ...MANIFEST,
    id: "auto-tagger",
    description: "",
    author: "",
    permissions: ["network:fetch"],
    activationEvents: ["onStartup"],
    minAppVersion: "1.0.0",
    dependencies: {},
    contributes: {},
    tools: [expect.objectContaining({ name: "tag", effect: "asset-write" })],
    i18n: null,
    runtime: { type: "worker", apiVersion: "1" },
    networkAccess: { allowedDomains: ["example.test", "*"] },
  });
});

/**
 * Messages are joined in the order in which `problemsOf` makes its checks, so reordering those
 * breaks the second row. Its dependency has two faults, the id and the space in the version, and
 * gets two messages. The 33 channels are one more than allowed.
 */
const wrong: [what: string, change: object, problems: string][] = [
  ["no name", { id: "tagger", name: undefined }, "name is required"],
  [
    "several faults at once",
    { version: "", manifestVersion: "3", dependencies: { "a b": ">= 1.0.0" }, tools: [{ name: "x" }] },
    "version is required; manifestVersion must be 3; dependencies.a b has an invalid plugin id; " +
      "dependencies.a b must be a minimum semantic version; tool[x].description is required",
  ],
  [
    "hosts that could be this computer",
    { permissions: ["network:fetch"], networkAccess: { allowedDomains: ["localhost", "127.0.0.1", "*.test"] } },
    ["localhost", "127.0.0.1", "*.test"]
      .map((host) => `networkAccess.allowedDomains: invalid domain pattern "${host}"`)
      .join("; "),
  ],
  [
    "a network that it has no permission for",
    { networkAccess: { allowedDomains: ["example.test"] } },
    'networkAccess is declared but "network:fetch" is missing from permissions',
  ],
  ["an unknown runtime", { runtime: { type: "native" } }, 'runtime.type must be "legacy" or "worker"'],
  [
    "too many sales channels",
    { permissions: ["productpack:extend"], contributes: { productPack: { channels: Array(33).fill({}) } } },
    "contributes.productPack.channels must be an array with at most 32 entries",
  ],
  ["permissions in one text", { permissions: "models:read" }, "permissions must be an array"],
];
test.each(wrong)("a manifest with %s is refused", (_what, change, problems) => {
  // Given an `Error`, `toThrow` compares the whole message, so an additional problem fails the
  // test, too.
  expect(() => parseManifest({ ...MANIFEST, ...change })).toThrow(new Error(`Invalid manifest: ${problems}`));
});
