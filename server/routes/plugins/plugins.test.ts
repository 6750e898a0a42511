import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openPluginProgram } from "../../../testing/plugin-program.ts";
import { getProductPackChannel } from "../../products/productpack-registry.ts";
import { registerPluginRoutes } from "./plugins.ts";
import { registerPluginStorageRoutes } from "./storage.ts";
import { registerPluginToolRoutes } from "./tools.ts";

const openProgram = () =>
  openPluginProgram(registerPluginRoutes, registerPluginStorageRoutes, registerPluginToolRoutes);
const PERMISSIONS = ["storage:read", "storage:write", "agent:tools"];

test("every plug-in is listed with what it says of itself and how it stands", async () => {
  const { ask, addPlugin, refused, key } = await openProgram();
  const catalog = { featured: true, verified: true, installSource: "bundled" };
  addPlugin({ id: "tidier", author: "Ada", keywords: ["order"], catalog });
  addPlugin({ id: "shy", name: "A shy one", enabledByDefault: false });
  refused.add("shy");
  const { body } = await ask("GET /api/plugins");
  expect(body.plugins.map(({ id }: { id: string }) => id)).toEqual(["shy", "tidier"]);
  expect(body.plugins[1]).toEqual({
    id: "tidier",
    name: "Tidier",
    version: "1.0.0",
    description: "",
    author: "Ada",
    dirName: "tidier",
    entryPoint: "main.js",
    permissions: [],
    networkAccess: null,
    dependencies: {},
    activationEvents: ["onStartup"],
    enabled: true,
    userEnabled: true,
    releaseUnavailable: false,
    state: "pending",
    lastError: null,
    crashCount: 0,
    source: "user",
    experimental: false,
    signatureStatus: "signed-trusted",
    signatureKeyId: key.keyId,
    packageFingerprint: expect.stringMatching(/^[0-9a-f]{64}$/),
    signatureError: null,
    categories: [],
    keywords: ["order"],
    homepage: null,
    repository: null,
    license: null,
    icon: null,
    catalog: { featured: false, verified: false, installSource: "local" }, // nobody vouches for himself
  });
  expect(body.plugins[0]).toMatchObject({ enabled: false, releaseUnavailable: true, experimental: true });

  const found = await ask("GET /api/plugins/catalog?q=%20ORDER&category=unknown");
  expect(found.body).toMatchObject({ plugins: [{ id: "tidier" }], total: 1, localOnly: true });
  expect((await ask("GET /api/plugins/tidier/manifest")).body).toMatchObject({ id: "tidier", manifestVersion: 3 });
  expect(await ask("GET /api/plugins/nobody/manifest")).toMatchObject({
    status: 404,
    body: { error: "Plugin not found" },
  });
});

test("the user switches a plug-in off and on, unless the release doesn't run it", async () => {
  const { ask, runPlugin, refused, db } = await openProgram();
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: PERMISSIONS });
  await askAsPlugin("PUT /api/plugin-tools/tidier/sort", { description: "Sorts" });
  await askAsPlugin("PUT /api/plugin-storage/tidier/a", { value: 1 });

  expect((await ask("POST /api/plugins/tidier/disable")).body).toEqual({
    ok: true,
    pluginId: "tidier",
    enabled: false,
  });
  const state = () => db.prepare("SELECT enabled, lastState FROM plugin_registry").raw().get();
  expect(state()).toEqual([0, "disabled"]);
  expect(db.prepare("SELECT count(*) FROM plugin_tool_specs").pluck().get()).toBe(0);
  expect((await askAsPlugin("GET /api/plugin-storage/tidier")).status).toBe(401);

  expect((await ask("POST /api/plugins/tidier/enable")).body).toEqual({ ok: true, pluginId: "tidier", enabled: true });
  expect(state()).toEqual([1, "disabled"]);
  expect(db.prepare("SELECT key FROM plugin_storage").pluck().all()).toEqual(["a"]);
  refused.add("tidier");
  const unavailable = { status: 403, body: { code: "PLUGIN_NOT_AVAILABLE_IN_RELEASE" } };
  expect(await ask("POST /api/plugins/tidier/enable")).toMatchObject(unavailable);
});

test("a plug-in that fails for the third time in a row is switched off", async () => {
  const { ask, runPlugin, db } = await openProgram();
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: PERMISSIONS });
  const report = async (body: object) => (await ask("POST /api/plugins/tidier/runtime-state", body)).body;
  expect(await report({ state: "error", lastError: "x".repeat(5000), crashCount: 2 })).toEqual({
    ok: true,
    pluginId: "tidier",
    state: "error",
    enabled: true,
    isolated: false,
    lastError: "x".repeat(2000),
    crashCount: 2,
  });
  expect(await report({ state: "error", crashCount: "3" })).toMatchObject({ isolated: true, state: "disabled" });
  expect(db.prepare("SELECT enabled, lastState, crashCount FROM plugin_registry").raw().get()).toEqual([
    0,
    "disabled",
    3,
  ]);
  expect((await askAsPlugin("GET /api/plugin-storage/tidier")).body.error).toBe("Plugin session has been revoked.");

  expect(await report({ state: "active", crashCount: "none" })).toMatchObject({ crashCount: 0, enabled: true });
  expect(await report({ crashCount: 250_000 })).toMatchObject({ state: "pending", crashCount: 100_000 });
  expect(await report({ state: "asleep" })).toEqual({ error: "Invalid plugin runtime state" });
});

test("sales channels of a plug-in are there as long as it works, and a wrong one keeps it off", async () => {
  const { ask, addPlugin, db } = await openProgram();
  const contributing = (channel: object) =>
    addPlugin({
      id: "shops",
      permissions: ["productpack:extend"],
      contributes: { productPack: { channels: [channel] } },
    });
  const isThere = () => getProductPackChannel("myshop") !== undefined;
  const report = (state: string) => ask("POST /api/plugins/shops/runtime-state", { state });
  contributing({ id: "etsy" });
  const refusal = { status: 400, body: { code: "PRODUCTPACK_PLUGIN_CONTRIBUTION_INVALID", error: expect.any(String) } };
  expect(await ask("POST /api/plugins/shops/enable")).toMatchObject(refusal);
  expect(await report("active")).toMatchObject(refusal);
  expect(db.prepare("SELECT count(*) FROM plugin_registry").pluck().get()).toBe(0);

  contributing({ id: "myshop" });
  const steps: [step: () => Promise<unknown>, isThere: boolean][] = [
    [() => ask("POST /api/plugins/shops/enable"), true],
    [() => report("error"), false],
    [() => report("active"), true],
    [() => ask("POST /api/plugins/shops/disable"), false],
    [() => ask("POST /api/plugins/shops/enable"), true],
    [() => ask("DELETE /api/plugins/shops"), false],
  ];
  for (const [step, expected] of steps) {
    await step();
    expect(isThere(), String(step)).toBe(expected);
  }
});

test("a removed plug-in leaves neither data nor keys, also when the first try fails", async () => {
  const { ask, runPlugin, secretStore, root, db } = await openProgram();
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: PERMISSIONS });
  await askAsPlugin("PUT /api/plugin-storage/tidier/a", { value: 1 });
  await askAsPlugin("PUT /api/plugin-storage/tidier/secure/key", { value: "secret" });
  const key = "plugin.tidier.storage.key";
  expect(secretStore.getSecret(key)).toBe('"secret"');

  const deletion = vi.spyOn(secretStore, "deleteSecret").mockImplementationOnce(() => {
    throw new Error("The keyring is locked.");
  });
  const failed = await ask("DELETE /api/plugins/tidier");
  expect(failed).toMatchObject({ status: 500, body: { error: "The keyring is locked." } });
  expect((await ask("DELETE /api/plugins/tidier")).body).toEqual({ ok: true });
  expect(deletion).toHaveBeenCalledTimes(2);
  expect([secretStore.getSecret(key), existsSync(join(root, "tidier"))]).toEqual(["", false]);
  expect(db.prepare("SELECT count(*) FROM plugin_storage").pluck().get()).toBe(0);
  expect((await ask("DELETE /api/plugins/tidier")).status).toBe(404);
});
