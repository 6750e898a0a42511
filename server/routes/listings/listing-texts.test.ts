/*
 * Drives the listing text routes over a served app, with a fake add-on in a temporary folder
 * instead of the real one. serveListings builds a fresh library, program folder, plugin discovery
 * and trust check for each call, and hands back ask and install, so a test chooses when and where
 * the add-on appears. The fake modules echo their arguments, so an answer shows which facts and
 * flags reached them. From there the tests follow the add-on being found, then trusted, then used
 * for names, copy and a whole listing on disk.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { boxStl } from "../../../testing/model-files.ts";
import { writePlugin } from "../../../testing/plugin-package.ts";
import { createPluginDiscovery } from "../../plugins/plugin-discovery.ts";
import type { EvaluatePluginDistribution } from "../../plugins/plugin-distribution-policy.ts";
import { createPluginRuntimeTrust } from "../../plugins/plugin-runtime-trust.ts";
import { registerListingTextRoutes } from "./listing-texts.ts";

/** Threads start and draw slowly on a busy machine. */
const UNHURRIED = { timeout: 300_000 };
/**
 * The folder is relative because install joins it either to the program's folder or to the data
 * folder, and the two are trusted differently.
 */
const ADD_ON = "renderer-plugins/xianyu-lister";

/** Answers what it was given, so that tests see it. */
const MODULES = {
  "copywriter.js": `
    export const assessRisk = () => "the other module has this, too";
    export const generateTitle = (facts) => "title " + JSON.stringify(facts);
    export const generateDescription = (facts) => JSON.stringify(facts);`,
  "translator.js": `
    export const assessRisk = (name) => ({ risky: name });
    export const translateAsync = async (name, { useLLM }) =>
      ({ chinese: name === "???" ? undefined : "龙/" + name, brand: "Acme", risk: "low", tier: 2, useLLM });`,
};

// Refused and failing requests are part of these tests, so their log lines are silenced. The spies
// end with each test.
beforeEach(() => {
  for (const method of ["error", "warn"] as const) vi.spyOn(console, method).mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
});

/** The add-on can lie in the folder of the program or in that of the user's data. */
async function serveListings({ rule }: { rule?: EvaluatePluginDistribution } = {}) {
  const library = openAssetLibrary();
  const appRoot = createTestFolder();
  // The trust check and the routes get this same object, so neither can let a plugin through as an
  // allowed release. What runs from the data folder then depends on the rule that the test passes
  // in.
  const plugins = { ...createPluginDiscovery(library.DATA_DIR, appRoot), isReleaseAllowed: () => false };
  const pluginRuntimeTrust = createPluginRuntimeTrust({
    discovery: plugins,
    appRoot,
    desktopSession: { schema: "plivora.runtime.v1", launchId: "" } as never,
    evaluatePluginDistribution: rule,
    // The question to the user is answered with yes at once, so a 503 in these tests doesn't come
    // from a declined question.
    confirm: async () => true,
  });
  const ask = await serveToCaller((app) => registerListingTextRoutes(app, { ...library, plugins, pluginRuntimeTrust }));
  // Another manifest id can be given to put the right modules under a wrong name. The value
  // returned is the plugin's folder, which a test can write to again.
  const install = (root: string, manifest = { id: "xianyu-lister" }) =>
    writePlugin(join(root, ADD_ON), { manifest, files: MODULES });
  return { ...library, appRoot, ask, install };
}

test("the add-on is found when it has been installed, and names are translated", UNHURRIED, async () => {
  const { ask, install, appRoot } = await serveListings();
  const missing = { status: 503, body: { error: "The optional xianyu-lister plugin is not installed." } };
  // The bodies are empty on purpose: the add-on is looked for before the body is checked, so the
  // answer is 503 and not 400. Once it is installed, the same empty bodies get 400 below.
  for (const path of ["translate-name", "generate-copy", "prepare-product-full"]) {
    expect(await ask(`POST /api/${path}`, {})).toMatchObject(missing);
  }
  // The app is already being served and has answered 503, so a failed search for the add-on must
  // not be remembered.
  install(appRoot);
  // Both modules export assessRisk, and the object expected here can only come from translator.js.
  // toEqual also shows that the useLLM returned by the translator is not passed on.
  expect((await ask("POST /api/translate-name", { name: "Dragon" })).body).toEqual({
    original: "Dragon",
    chinese: "龙/Dragon",
    brand: "Acme",
    risk: "low",
    tier: 2,
    riskAssessment: { risky: "Dragon" },
  });
  expect(await ask("POST /api/translate-name", {})).toMatchObject({ status: 400, body: { error: "name required" } });
  expect(await ask("POST /api/generate-copy", {})).toMatchObject({ status: 400, body: { error: "sku required" } });
});

test("what lies in the data folder runs only when it is trusted", async () => {
  const untrusted = await serveListings();
  // No rule is given here, and the add-on lies only in the data folder, so finding it is not
  // enough to run it.
  untrusted.install(untrusted.DATA_DIR);
  expect((await untrusted.ask("POST /api/translate-name", { name: "a" })).status).toBe(503);

  const everybody: EvaluatePluginDistribution = () => ({ allowed: true, reason: null });
  const trusted = await serveListings({ rule: everybody });
  // The right folder carries a wrong id while another folder claims the right id. Even with a rule
  // that allows everything, the two halves don't add up to the add-on.
  const disguised = trusted.install(trusted.DATA_DIR, { id: "other" });
  writePlugin(join(trusted.DATA_DIR, "renderer-plugins/decoy"), { manifest: { id: "xianyu-lister" } });
  expect((await trusted.ask("POST /api/translate-name", { name: "a" })).status).toBe(503);
  // Only the manifests are written anew. The modules are those that install put there, and now
  // folder and id agree.
  writePlugin(disguised, { manifest: { id: "xianyu-lister" } });
  writePlugin(join(trusted.DATA_DIR, "renderer-plugins/decoy"), { manifest: { id: "decoy" } });
  expect((await trusted.ask("POST /api/translate-name", { name: "a" })).status).toBe(200);
});

test("a name that the seller has changed stays as it is", async () => {
  const { ask, install, appRoot } = await serveListings();
  install(appRoot);
  // Each row holds the names sent, the display name expected and the useLLM flag that the
  // translator saw, which is undefined where nothing was translated. A name that differs from
  // originalName is the seller's own: "我的龙" stays, though the translator is still asked. A name
  // equal to originalName is replaced by its translation.
  const names = [
    [{ name: "Dragon" }, "龙/Dragon", true],
    [{ name: "Dragon", originalName: "Dragon", useLLM: false }, "龙/Dragon", false],
    [{ name: "我的龙", originalName: "Dragon" }, "我的龙", true],
    [{ originalName: "Dragon" }, "龙/Dragon", true],
    [{ name: "Dragon", useTranslation: false }, "Dragon", undefined],
    [{}, "", undefined],
  ] as const;
  for (const [request, displayName, useLLM] of names) {
    const { body } = await ask("POST /api/generate-copy", { sku: "A1", weight: 5, cost: { a: 1 }, ...request });
    expect([body.displayName, body.translation?.useLLM]).toEqual([displayName, useLLM]);
    // The title is compared as JSON text, so the order of these keys matters. Facts that were not
    // sent are undefined and drop out of the JSON; cost reaches the description but not the title.
    const facts = { sku: "A1", name: displayName, material: "PLA", weight: 5 };
    expect(body.title).toBe(`title ${JSON.stringify(facts)}`);
    expect(JSON.parse(body.description)).toEqual({ ...facts, cost: { a: 1 } });
  }
});

test("a whole listing lies in a folder of its own, with its texts", UNHURRIED, async () => {
  const { ask, install, appRoot, db, DIRS, DATA_DIR } = await serveListings();
  install(appRoot);
  const path = putFile(join(DIRS.downloads, "local_1_x/part.stl"), boxStl([10, 20, 30]));
  const files = [{ name: "part.stl", localName: "part.stl", downloaded: true }];
  addAsset(db, { id: "dragon", name: "Dragon: 2", folder: "local_1_x", files });

  const quick = await ask("POST /api/prepare-product-full", { modelId: "dragon", renderImages: false });
  expect(quick.body).toMatchObject({ filePath: path, originalName: "Dragon: 2", images: null });
  expect(quick.body.sku).toMatch(/^AUTO-[\da-z]+$/);
  // This must be checked before the next request, which creates the folder. Without pictures
  // nothing is written to disk.
  expect(existsSync(join(DATA_DIR, "xianyu-output"))).toBe(false);

  const { body } = await ask("POST /api/prepare-product-full", { modelId: "dragon", sku: "A/1" });
  // Characters unfit for a file name become underscores: the sku "A/1" gives "A_1" and "龙/Dragon:
  // 2" gives "龙_Dragon_ 2". The slashes therefore make no nested folders.
  const folder = join(DATA_DIR, "xianyu-output", "A_1_龙_Dragon_ 2");
  expect(body.images[0]).toEqual({ label: "main", desc: "主图", path: join(folder, "main.jpg") });
  // Twelve files are the three texts read below and nine pictures.
  expect(readdirSync(folder)).toHaveLength(12);
  const read = (name: string) => readFileSync(join(folder, name), "utf8");
  expect([read("标题.txt"), read("描述.txt")]).toEqual([body.title, body.description]);
  expect(JSON.parse(body.description)).toMatchObject({ weight: 3.1, dimensions: { x: 10 }, cost: body.cost });
  // The figures hang together: a box has six sides of two triangles, hence 12 faces, and 9.9 less
  // the cost of 0.4 and the usual shipping of 5 leaves a profit of 4.5.
  expect(read("参数.txt").split("\n")).toEqual([
    "型号: A/1",
    "原名: Dragon: 2",
    "中文名: 龙/Dragon: 2",
    "材料: PLA",
    "重量: 约3.1克 (±40%)",
    "尺寸: 长10 宽20 高30 mm",
    "打印时长: 12分钟",
    "支撑: 需要(high)",
    "面数: 12",
    "总成本: ¥0.4",
    "建议售价: ¥9.9",
    "预估利润: ¥4.5",
    "品牌识别: Acme (low)",
    "翻译来源: Claude",
    expect.stringMatching(/^生成时间: \d{4}-.*Z$/),
  ]);

  // Only the folder needs a Chinese name.
  const unnamed = (more: object) =>
    ask("POST /api/prepare-product-full", { modelId: "dragon", originalName: "???", ...more });
  // The fake translator has no Chinese name for "???". That is fine as long as no folder has to be
  // named after it, and an error as soon as pictures are wanted.
  expect(await unnamed({ renderImages: false })).toMatchObject({ status: 200, body: { displayName: "" } });
  expect((await unnamed({})).status).toBe(500);

  const elsewhere = putFile(join(createTestFolder(), "Castle/part.stl"), boxStl([1, 1, 1]));
  // With neither a model id nor a name, the name is taken from the folder around the file,
  // "Castle", and not from part.stl.
  const byPath = await ask("POST /api/prepare-product-full", { filePath: elsewhere, renderImages: 0 });
  expect(byPath.body.originalName).toBe("Castle");
});
