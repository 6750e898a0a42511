/*
 * Checks the rules for a release catalogue, its normal form, the choice of a release and the check
 * of package addresses, all on values in memory. One good catalogue serves as the base, and small
 * helpers swap out parts of its entry or release, so a case shows just what differs. The table of
 * faults goes to the validator directly, which returns its problems as a list instead of throwing.
 */
import { expect, test } from "vitest";
import {
  assertOfficialPluginPackageUrl,
  normalizePluginReleaseCatalog,
  selectRemotePluginRelease,
} from "./plugin-release-catalog.ts";
import { validatePluginReleaseCatalog } from "./release-catalog-rules.ts";

/**
 * Valid, but not yet in normal form: the digest is in capitals and the date has no time, so the
 * normalizing test can see both change.
 */
const RELEASE = {
  version: "1.2.0",
  packageUrl: "https://host.example/plugins/official/a.zip",
  sha256: "A".repeat(64),
  bytes: 100,
  signatureKeyId: "release-1",
  releaseDate: "2026-01-02",
};
const ENTRY = { id: "tidier", name: " Tidier ", channels: { stable: RELEASE } };
const CATALOG = { catalogVersion: 1, product: "plivora", generatedAt: "2026-01-01T00:00:00+01:00", plugins: [ENTRY] };
/**
 * Fields are replaced whole, not merged: a case that gives channels loses the stable release of
 * the base entry.
 */
const withEntry = (entry: object) => ({ ...CATALOG, plugins: [{ ...ENTRY, ...entry }] });
/**
 * The changed release is the only one and sits on beta, so its problems share the prefix
 * plugins[0].channels.beta.
 */
const withRelease = (release: object) => withEntry({ channels: { beta: { ...RELEASE, ...release } } });

/**
 * The problems stand in the order in which the validator reports them. One value may cause two, as
 * the http homepage does, and a wrong entry doesn't hide the ones after it. Among the
 * dependencies, "c" is there to show that "^1.0.0" causes no problem, while the blank inside ">=
 * 1.0.0" does.
 */
const faults: [what: string, catalog: unknown, problems: string[]][] = [
  ["no record", [], ["catalog must be an object"]],
  [
    "an empty record",
    {},
    [
      "catalogVersion must be 1",
      'product must be "plivora"',
      "generatedAt must be an ISO date",
      "plugins must be an array",
    ],
  ],
  ["a version in words", { ...CATALOG, catalogVersion: "1" }, ["catalogVersion must be 1"]],
  [
    "an entry twice",
    { ...CATALOG, plugins: [ENTRY, ENTRY, 5] },
    ["plugins[1].id is duplicated", "plugins[2] must be an object"],
  ],
  [
    "an entry without anything",
    { ...CATALOG, plugins: [{}] },
    ["plugins[0].id is invalid", "plugins[0].name is required", "plugins[0].channels must be an object"],
  ],
  [
    "a page without encryption",
    withEntry({ homepage: "http://a.example", permissions: [1] }),
    [
      "plugins[0].homepage must be an HTTPS URL",
      "plugins[0].homepage must be a valid HTTPS URL",
      "plugins[0].permissions must be a string array",
    ],
  ],
  ["no release", withEntry({ channels: {} }), ["plugins[0].channels must contain at least one release"]],
  [
    "an unknown channel",
    withEntry({ channels: { lts: 5, beta: null } }),
    ["plugins[0].channels.lts is not a supported release channel", "plugins[0].channels.beta must be an object"],
  ],
  [
    "a release that is wrong all over",
    withRelease({
      version: ">=1.0.0",
      packageUrl: "a.zip",
      sha256: [RELEASE.sha256],
      bytes: 0,
      signatureKeyId: "-",
      releaseDate: "soon",
      minAppVersion: null,
      dependencies: { "-": "1.0.0+x", b: ">= 1.0.0", c: "^1.0.0" },
      releaseNotes: "x".repeat(2049),
      releaseNotesUrl: "",
    }),
    [
      "version must be a semantic version",
      "packageUrl must be an HTTPS URL",
      "sha256 must be a SHA-256 hex digest",
      "bytes must be a positive safe integer",
      "signatureKeyId is invalid",
      "releaseDate must be an ISO date",
      "minAppVersion must be a semantic version",
      "dependencies.- has an invalid plugin id",
      "dependencies.- must be a minimum semantic version",
      "dependencies.b must be a minimum semantic version",
      "releaseNotes must be at most 2048 characters",
      "releaseNotesUrl must be an HTTPS URL",
    ].map((problem) => `plugins[0].channels.beta.${problem}`),
  ],
];
test.each(faults)("everything is told that is wrong with %s", (_what, catalog, problems) => {
  // The whole list is compared, so a missing, an additional or a misplaced problem fails the case.
  expect(validatePluginReleaseCatalog(catalog)).toEqual(problems);
});

test("a good catalogue is brought into one form", () => {
  // Notes of blanks only count as given, so they are kept and trimmed to an empty text instead of
  // being left out.
  const beta = { ...RELEASE, dependencies: { b: " >=1.0.0 " }, releaseNotes: "  ", unknown: 1 };
  // Beta is named before stable on purpose for the check of the order below.
  const catalog = withEntry({ permissions: ["a", "a"], channels: { beta, stable: RELEASE }, unknown: 1 });
  const { generatedAt, plugins } = normalizePluginReleaseCatalog(catalog);
  const release = { ...RELEASE, sha256: "a".repeat(64), releaseDate: "2026-01-02T00:00:00.000Z" };
  // Midnight at an offset of +01:00 is 23:00 of the day before in UTC.
  expect(generatedAt).toBe("2025-12-31T23:00:00.000Z");
  expect(plugins).toEqual([
    expect.objectContaining({
      id: "tidier",
      name: "Tidier",
      description: "",
      permissions: ["a"],
      channels: { stable: release, beta: { ...release, dependencies: { b: ">=1.0.0" }, releaseNotes: "" } },
    }),
  ]);
  // Looking through the whole text covers the additional field of the entry and that of the
  // release at once.
  expect(JSON.stringify(plugins)).not.toContain("unknown");
  // The comparison above ignores the order of keys, so that needs a check of its own.
  expect(Object.keys(plugins[0]!.channels)).toEqual(["stable", "beta"]);
});

test("a release is chosen by plug-in, channel and exact version", () => {
  const catalog = normalizePluginReleaseCatalog(CATALOG);
  // An empty version accepts whatever release the channel has.
  const select = (pluginId: string, channel = "stable", version = "") =>
    selectRemotePluginRelease(catalog, { pluginId, channel, version }).release.version;
  expect([select("tidier"), select("tidier", "stable", "1.2.0")]).toEqual(["1.2.0", "1.2.0"]);
  const code = (code: string) => expect.objectContaining({ code });
  expect(() => select("")).toThrow("pluginId is required.");
  // Channel names must match in case, too.
  expect(() => select("tidier", "Stable")).toThrow("Unsupported plugin release channel: Stable");
  expect(() => select("other")).toThrow(code("PLUGIN_NOT_IN_CATALOG"));
  expect(() => select("tidier", "beta")).toThrow(code("PLUGIN_RELEASE_NOT_FOUND"));
  // Versions are compared as text, so "v1.2.0" isn't taken for "1.2.0".
  expect(() => select("tidier", "stable", "v1.2.0")).toThrow(code("PLUGIN_RELEASE_VERSION_MISMATCH"));
});

test("packages come from the official folder of the release host alone", () => {
  const check = (url: string) => assertOfficialPluginPackageUrl(url, "host.example");
  // Parsing puts the host in lower case and resolves "a/..", and the answer is that parsed form,
  // not the text that was passed in.
  expect(check("https://HOST.example/plugins/official/a/../b.zip")).toBe("https://host.example/plugins/official/b.zip");
  // The third host merely begins with the right name, and the last path leaves the official folder
  // once its ".." is resolved.
  const refused = {
    "a.zip": "Plugin package URL is invalid.",
    "http://host.example/plugins/official/a.zip": "Plugin package URL must use the official Plivora update host.",
    "https://host.example.evil/plugins/official/a.zip": "Plugin package URL must use the official Plivora update host.",
    "https://host.example/plugins/official/../a.zip": "Plugin package URL is outside the official plugin path.",
  };
  for (const [url, message] of Object.entries(refused)) expect(() => check(url)).toThrow(message);
});
