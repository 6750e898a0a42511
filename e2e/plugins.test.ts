/*
 * Follows plug-in packages through the server's HTTP interface: installing, opening a session,
 * using its rights, updating and removing. The plain build and the desktop launch script are
 * started as processes of their own; the first installs a stranger's plug-in without running it,
 * the second opens sessions for it too. Requests go through one helper that speaks as the main
 * window or with a plug-in's session, and some checks look into the data folder itself.
 */
import { appendFileSync, readdirSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder } from "../testing/folders.ts";
import { openOutsideWorld } from "../testing/outside-world.ts";
import { createSigningKey, writePluginZip } from "../testing/plugin-package.ts";
import { playReleaseHost } from "../testing/release-host.ts";
import { startPlivora } from "./plivora.ts";

type Program = Awaited<ReturnType<typeof startPlivora>>;

const PERMISSIONS = ["models:write", "storage:read", "storage:write", "workflows:orchestrate"];
const MAIN = 'export { order } from "./lib/order.js";';
const token = "t".repeat(43);
const key = createSigningKey();

const pack = (version: string) =>
  writePluginZip(join(createTestFolder(), `${version}.zip`), {
    manifest: { version, permissions: PERMISSIONS, contributes: { capabilities: ["tidy_up"] } },
    files: { "main.js": MAIN, "lib/order.js": "export const order = 1;" },
    key,
  });

/** Asks as the main window does, or as a plug-in when its session is given. */
async function ask({ address }: Program, request: string, body?: object, session?: { token: string }) {
  // The request is written as method and path with one space between, such as GET /api/plugins.
  const [method, path] = request.split(" ");
  // A session's header comes on top of the window's token, which is sent either way.
  const pluginHeaders = session && { Authorization: `PluginSession ${session.token}` };
  const response = await fetch(address + path, {
    method,
    headers: { "Content-Type": "application/json", "X-Local-Token": token, ...pluginHeaders },
    body: body && JSON.stringify(body),
  });
  const isJson = response.headers.get("Content-Type")?.includes("json");
  return { status: response.status, body: isJson ? await response.json() : await response.text() };
}

async function listPlugins(program: Program, source: "user" | "builtin"): Promise<object[]> {
  const { body } = await ask(program, "GET /api/plugins");
  return body.plugins.filter((plugin: { source: string }) => plugin.source === source);
}

test("this release installs a plug-in of others, but doesn't run it", async () => {
  const program = await startPlivora({ env: key.environment });
  expect(await ask(program, "POST /api/plugins/install", { sourcePath: pack("1.0.0") })).toMatchObject({ status: 200 });
  // The user's wish and its effect are kept apart: userEnabled stays true while enabled is false.
  const unavailable = { enabled: false, releaseUnavailable: true };
  expect(await listPlugins(program, "user")).toMatchObject([{ id: "tidier", userEnabled: true, ...unavailable }]);
  for (const builtin of await listPlugins(program, "builtin")) expect(builtin).toMatchObject(unavailable);
  const refusal = { status: 403, body: { error: "PLUGIN_RUNTIME_SESSION_DENIED" } };
  expect(await ask(program, "POST /api/plugins/tidier/session", {})).toEqual(refusal);
  await program.stop();
});

test("a plug-in is installed, agreed to, run, changed behind our back, updated and removed", async () => {
  const dataFolder = createTestFolder();
  const root = join(dataFolder, "renderer-plugins");
  const env = { ...key.environment, PLIVORA_LOCAL_TOKEN: token };
  // A folder given from outside survives stop(), so the second launch finds the library, the
  // stored values and the plug-in of the first.
  const start = () => startPlivora({ program: "e2e/desktop-launch.mjs", dataFolder, env });
  const install = (program: Program, version: string) =>
    ask(program, "POST /api/plugins/install", { sourcePath: pack(version) });
  const open = (program: Program) => ask(program, "POST /api/plugins/tidier/session", {});

  const first = await start();
  expect((await install(first, "1.0.0")).body).toMatchObject({ ok: true, version: "1.0.0" });
  const { body: session } = await open(first);
  const main = `GET ${session.runtime.codeBaseUrl}/main.js`;
  expect(await ask(first, main)).toEqual({ status: 200, body: MAIN });
  const { body: asset } = await ask(first, "POST /api/models", { name: "Dragon" }, session);
  expect((await ask(first, `PATCH /api/models/${asset.id}`, { tags: ["tidy"] }, session)).status).toBe(200);
  // models:write covers creating and changing an asset, but not deleting it.
  expect((await ask(first, `DELETE /api/models/${asset.id}`, undefined, session)).status).toBe(403);
  const addTask = (type: string) => ask(first, "POST /api/v1/tasks", { type, payload: {} }, session);
  // tidy_up is among the capabilities that the manifest declares; analyze_asset isn't, so it is
  // refused though the session is the same.
  expect([(await addTask("tidy_up")).status, (await addTask("analyze_asset")).status]).toEqual([202, 403]);
  await ask(first, "PUT /api/plugin-storage/tidier/a", { value: 1 }, session);
  // This value lies under secure/, so the later listing must show a alone. Removing the plug-in
  // must also clear its name out of secrets.json.
  await ask(first, "PUT /api/plugin-storage/tidier/secure/key", { value: "secret" }, session);

  // One blank changes nothing in what the code does, but the bytes are no longer those that were
  // signed. Even main.js, which is untouched, is refused from then on, and so is a new session.
  appendFileSync(join(root, "tidier/lib/order.js"), " ");
  expect((await ask(first, main)).status).toBe(403);
  expect((await open(first)).status).toBe(403);
  // Installing anew replaces the changed files, which makes sessions possible again.
  expect((await install(first, "2.0.0")).body).toMatchObject({ version: "2.0.0" });
  expect((await open(first)).status).toBe(201);
  await first.stop();

  // As if the next update had been killed between its two steps.
  renameSync(join(root, "tidier"), join(root, `.__backup_tidier_${crypto.randomUUID()}`));
  // This start has to bring the set-aside folder back: the stored value is still there, the root
  // holds tidier alone and the version is 2.0.0.
  const second = await start();
  expect((await ask(second, "GET /api/plugin-storage/tidier", undefined, session)).body).toEqual({ a: 1 });
  expect(readdirSync(root)).toEqual(["tidier"]);
  expect((await open(second)).body).toMatchObject({ runtime: { manifest: { version: "2.0.0" } } });
  expect(await tell(second, "questions")).toEqual(["tidier"]); // a yes holds for one launch

  expect((await ask(second, "DELETE /api/plugins/tidier")).body).toEqual({ ok: true });
  expect(await listPlugins(second, "user")).toEqual([]);
  expect((await ask(second, "GET /api/plugin-storage-quota")).body).toMatchObject({ quotas: [] });
  expect(readdirSync(root)).toEqual([]);
  expect(readFileSync(join(dataFolder, "secrets.json"), "utf8")).not.toContain("tidier");
  await second.stop();
});

test("a plug-in comes from the release host with what it needs, or nothing changes", async () => {
  const { offer, packages } = playReleaseHost(await openOutsideWorld(), key);
  offer({ id: "base" });
  offer({ id: "top", dependencies: { base: "2.0.0" } });
  const env = { ...key.environment, PLIVORA_LOCAL_TOKEN: token };
  const program = await startPlivora({ program: "e2e/desktop-launch.mjs", env });
  const install = () => ask(program, "POST /api/plugins/install-remote", { pluginId: "top" });
  const whole = packages.get("top")!;
  // Buffer.from copies, so the whole package stays intact for the second try. The fill touches
  // index 50 alone, as its end is exclusive.
  packages.set("top", Buffer.from(whole).fill(0, 50, 51));
  expect(await install()).toMatchObject({ status: 502, body: { code: "PLUGIN_PACKAGE_HASH_MISMATCH" } });
  // Nothing was wrong with base, yet it must not stay behind when top fails.
  expect(await listPlugins(program, "user")).toEqual([]);
  packages.set("top", whole);
  expect((await install()).body).toMatchObject({ pluginId: "top", installedPlugins: ["base", "top"] });
  expect((await ask(program, "POST /api/plugins/top/session", {})).status).toBe(201);
  await program.stop();
});

function tell(program: Program, command: string): Promise<unknown> {
  return new Promise((done) => {
    // Listening begins before the command is sent, so a quick answer isn't missed. The next
    // message counts as the answer, whatever it is, so commands have to go one at a time.
    program.process.once("message", done);
    program.process.send(command);
  });
}
