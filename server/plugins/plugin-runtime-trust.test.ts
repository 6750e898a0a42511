import { appendFileSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { writePlugin } from "../../testing/plugin-package.ts";
import { serveRoutes } from "../../testing/served-app.ts";
import { collectFiles } from "../access/build-files.ts";
import { createManifest, MANIFEST } from "../access/build-manifest.ts";
import type { RuntimeIdentityClaim } from "../access/runtime-identity.ts";
import { createPluginDiscovery } from "./plugin-discovery.ts";
import type { EvaluatePluginDistribution } from "./plugin-distribution-policy.ts";
import { createPluginRuntimeTrust, type PluginRuntimeRecord } from "./plugin-runtime-trust.ts";

const everybody: EvaluatePluginDistribution = () => ({ allowed: true, reason: null });

/** A build with its connector, a plug-in "tidier" of the user, and a user who answers as the test wants. */
function openProgram({ isDesktop = true, rule }: { isDesktop?: boolean; rule?: EvaluatePluginDistribution } = {}) {
  const appRoot = createTestFolder();
  const dataDir = createTestFolder();
  const connector = writePlugin(join(appRoot, "renderer-plugins/makerworld"), { manifest: { id: "makerworld" } });
  const tidier = writePlugin(join(dataDir, "renderer-plugins/tidier"), { files: { "lib/a.mjs": "a" } });
  const build = writeBuildManifest(appRoot);
  const questions: PluginRuntimeRecord[] = [];
  const user = { answer: (): unknown => true };
  const trust = createPluginRuntimeTrust({
    discovery: createPluginDiscovery(dataDir, appRoot),
    appRoot,
    desktopSession: isDesktop ? build : null,
    evaluatePluginDistribution: rule,
    confirm: async (plugin) => {
      questions.push(plugin);
      return user.answer();
    },
  });
  return { trust, appRoot, dataDir, connector, tidier, questions, user };
}

function writeBuildManifest(appRoot: string): RuntimeIdentityClaim {
  const file = { x: { bytes: 0, sha256: "a".repeat(64) } };
  const sources = { frontendSources: file, packageSha256: "b".repeat(64), lockSha256: "c".repeat(64) };
  const build = createManifest({ version: "1.0.0", runtimeFiles: collectFiles(appRoot), ...sources }, file);
  putFile(join(appRoot, "app", MANIFEST), JSON.stringify(build));
  const { buildId, version, sourceSha256, frontendSha256 } = build;
  return { schema: "plivora.runtime.v1", launchId: "", buildId, version, sourceSha256, frontendSha256 };
}

const ask = { allowConfirmation: true };

test("this release runs its own connector, as it was built, and nothing else", async () => {
  const { trust, connector, questions } = openProgram();
  expect(await trust.authorize("makerworld")).toMatchObject({
    securityMode: "trusted-app-code",
    codeBaseUrl: `/renderer-plugins/makerworld/${trust.releaseDigest("makerworld")}`,
  });
  await expect(trust.authorize("tidier", ask)).rejects.toThrow("PLUGIN_NOT_AVAILABLE_IN_RELEASE");
  expect(questions).toEqual([]);

  const original = readFileSync(join(connector, "main.js"));
  appendFileSync(join(connector, "main.js"), " ");
  expect([trust.isReleaseAllowed("makerworld"), trust.releaseDigest("makerworld")]).toEqual([false, null]);
  writeFileSync(join(connector, "main.js"), original);
  expect(trust.isReleaseAllowed("makerworld")).toBe(true);
  putFile(join(connector, "more.js"));
  expect(trust.isReleaseAllowed("makerworld")).toBe(false);
});

test("a server without the desktop runs no plug-in", async () => {
  expect(openProgram({ isDesktop: false }).trust.isReleaseAllowed("makerworld")).toBe(false);
  const { trust, questions } = openProgram({ isDesktop: false, rule: everybody });
  await expect(trust.authorize("tidier", ask)).rejects.toThrow("PLUGIN_RUNTIME_CONSENT_REQUIRED");
  expect(questions).toEqual([]);
});

test("the user is asked once for exactly this code, and again for any other", async () => {
  const { trust, tidier, questions, user } = openProgram({ rule: everybody });
  await expect(trust.authorize("tidier")).rejects.toThrow("PLUGIN_RUNTIME_CONSENT_REQUIRED");
  user.answer = () => "yes";
  await expect(trust.authorize("tidier", ask)).rejects.toThrow("PLUGIN_RUNTIME_CONSENT_REQUIRED");
  expect(questions).toHaveLength(1);

  user.answer = () => true;
  const admissions = await Promise.all([1, 2, 3].map(() => trust.authorize("tidier", ask)));
  expect(questions).toHaveLength(2);
  expect(questions[1]).toMatchObject({
    id: "tidier",
    source: "user",
    directory: tidier,
    digest: admissions[0]!.digest,
  });
  await trust.authorize("tidier");

  appendFileSync(join(tidier, "lib/a.mjs"), " ");
  await expect(trust.authorize("tidier")).rejects.toThrow("PLUGIN_RUNTIME_CONSENT_REQUIRED");
  user.answer = () => appendFileSync(join(tidier, "lib/a.mjs"), " ") === undefined;
  await expect(trust.authorize("tidier", ask)).rejects.toThrow("PLUGIN_RUNTIME_CHANGED_DURING_CONSENT");
});

test("code is handed out under the digest that was agreed to, until a byte changes", async () => {
  const { trust, tidier } = openProgram({ rule: everybody });
  const address = await serveRoutes((app) => void app.use("/renderer-plugins", trust.serve));
  const base = `/renderer-plugins/tidier/${trust.releaseDigest("tidier")}`;
  const load = async (path: string) => {
    const { status, headers } = await fetch(address + path);
    return [status, headers.get("Content-Type")];
  };
  const denied = [403, "application/json; charset=utf-8"];
  expect(await load(`${base}/main.js`)).toEqual(denied);
  expect((await trust.authorize("tidier", ask)).codeBaseUrl).toBe(base);
  expect(await load(`${base}/main.js?t=1`)).toEqual([200, "text/javascript; charset=utf-8"]);
  expect(await load(`${base}/lib/a.mjs`)).toEqual([200, "text/javascript; charset=utf-8"]);
  const others = [
    `${base}/lib`,
    `${base}/none.js`,
    `${base}/lib%2F..%2Fmain.js`,
    `${base}/%`,
    base,
    `${base.toUpperCase()}/main.js`,
    base.replace("tidier", "makerworld"),
  ];
  for (const path of others) expect([path, await load(path)]).toEqual([path, denied]);
  appendFileSync(join(tidier, "lib/a.mjs"), " ");
  expect(await load(`${base}/main.js`)).toEqual(denied);
});

const deep = (levels: number) => `${"d/".repeat(levels)}a.js`;
const unfit: [what: string, spoil: (folder: string) => void, code: string][] = [
  ["a link", (folder) => symlinkSync("/", join(folder, "link")), "PLUGIN_RUNTIME_REPARSE"],
  ["too deep a folder", (folder) => putFile(join(folder, deep(33))), "PLUGIN_RUNTIME_DEPTH_LIMIT"],
  ["a name that can't be an address", (folder) => putFile(join(folder, "a#b.js")), "PLUGIN_RUNTIME_PATH_INVALID"],
  [
    "names that some systems take for one",
    (folder) => putFile(join(folder, "MAIN.js")),
    "PLUGIN_RUNTIME_DUPLICATE_PATH",
  ],
  ["an id from its name only", (folder) => writePlugin(folder, { manifest: { id: undefined } }), "MANIFEST_INVALID"],
  ["a version of two lines", (folder) => writePlugin(folder, { manifest: { version: "1\n2" } }), "MANIFEST_INVALID"],
  ["an entry outside", (folder) => writePlugin(folder, { manifest: { entryPoint: "../a.js" } }), "PATH_INVALID"],
  ["no script to start with", (folder) => writePlugin(folder, { manifest: { entryPoint: "manifest.json" } }), "ENTRY"],
];
test.each(unfit)("a package with %s can't run", async (_what, spoil, code) => {
  const { trust, tidier, questions } = openProgram({ rule: everybody });
  putFile(join(tidier, deep(32)));
  expect(trust.isReleaseAllowed("tidier")).toBe(true);
  spoil(tidier);
  await expect(trust.authorize("tidier", ask)).rejects.toThrow(code);
  expect([trust.isReleaseAllowed("tidier"), questions]).toEqual([false, []]);
});

test("a link in the place of the user's plug-in folder stops every plug-in", async () => {
  const { trust, appRoot } = openProgram();
  const dataDir = createTestFolder();
  mkdirSync(join(dataDir, "real"));
  symlinkSync(join(dataDir, "real"), join(dataDir, "renderer-plugins"));
  const linked = createPluginRuntimeTrust({
    discovery: createPluginDiscovery(dataDir, appRoot),
    appRoot,
    desktopSession: null,
    evaluatePluginDistribution: everybody,
    confirm: async () => true,
  });
  expect([trust.isReleaseAllowed("makerworld"), linked.isReleaseAllowed("makerworld")]).toEqual([true, false]);
});
