import { appendFileSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import type { Response } from "express";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { breakOff, openOutsideWorld, sendEndlessly } from "../../../testing/outside-world.ts";
import { createSigningKey, writePlugin, writePluginZip } from "../../../testing/plugin-package.ts";
import { openPluginProgram } from "../../../testing/plugin-program.ts";
import { playReleaseHost, RELEASE_HOST } from "../../../testing/release-host.ts";
import { zip } from "../../../testing/samples.ts";
import { registerPluginInstallationRoutes } from "./installation.ts";
import { registerPluginRoutes } from "./plugins.ts";

async function openProgram() {
  const program = await openPluginProgram(registerPluginInstallationRoutes, registerPluginRoutes);
  const { ask, key, root } = program;
  const install = (sourcePath: string, more?: object) => ask("POST /api/plugins/install", { sourcePath, ...more });
  const zipOf = (manifest: object, files?: Record<string, string>) =>
    writePluginZip(join(createTestFolder(), "package.ZIP"), { manifest, files, key });
  /** The installed version, by its files; nothing may lie beside it. */
  const installed = () =>
    Object.fromEntries(
      readdirSync(root).map((id) => [id, JSON.parse(readFileSync(join(root, id, "manifest.json"), "utf8")).version]),
    );
  return { ...program, install, zipOf, installed };
}

test("a signed package is installed from an archive or a folder, and later replaced with its data kept", async () => {
  const { install, zipOf, installed, key, db, ask, events } = await openProgram();
  const first = await install(zipOf({}, { "lib/a.js": "a" }));
  expect(first.body).toEqual({
    ok: true,
    pluginId: "tidier",
    name: "Tidier",
    version: "1.0.0",
    source: "user",
    signatureStatus: "signed-trusted",
    signatureKeyId: "test-key",
    packageFingerprint: expect.stringMatching(/^[0-9a-f]{64}$/),
  });
  expect(events).toContainEqual(["system.plugin_installed", expect.objectContaining({ pluginId: "tidier" })]);
  db.exec(`
    INSERT INTO plugin_storage (pluginId, key, value) VALUES ('tidier', 'a', '1');
    UPDATE plugin_registry SET enabled = 0, installedAt = 'then', crashCount = 2;
  `);

  const folder = createTestFolder();
  writePlugin(join(folder, "tidier-2.0"), { manifest: { version: "2.0.0" }, key });
  putFile(join(folder, "readme.txt"));
  expect((await install(` ${folder} `)).body).toMatchObject({ version: "2.0.0" });
  expect(installed()).toEqual({ tidier: "2.0.0" });
  const row = db.prepare("SELECT enabled, lastState, installedAt, crashCount FROM plugin_registry").get();
  expect(row).toEqual({ enabled: 1, lastState: "pending", installedAt: "then", crashCount: 2 });
  expect(db.prepare("SELECT key FROM plugin_storage").pluck().all()).toEqual(["a"]);
  expect((await ask("GET /api/plugins")).body.plugins).toMatchObject([{ signatureStatus: "signed-trusted" }]);
});

test("an inspection tells what would be installed, and leaves nothing behind", async () => {
  const { install, zipOf, installed, db } = await openProgram();
  await install(zipOf({}));
  const newer = zipOf({ version: "2.0.0", permissions: ["network:fetch"] });
  const { body } = await install(newer, { inspectOnly: true });
  expect(body).toMatchObject({ ok: true, pluginId: "tidier", version: "2.0.0", permissions: ["network:fetch"] });
  expect(installed()).toEqual({ tidier: "1.0.0" });
  expect(db.prepare("SELECT count(*) FROM audit_log").pluck().get()).toBe(1);
  const unfit = await install(zipOf({ dependencies: { other: "1.0.0" } }), { inspectOnly: true });
  expect(unfit.body.code).toBe("PLUGIN_DEPENDENCY_MISSING");
});

test("whatever is wrong with a package, it is refused, and the installed version stays", async () => {
  const { install, zipOf, installed, key } = await openProgram();
  await install(zipOf({}));
  const newer = { version: "2.0.0" };
  const signed = () => writePlugin(createTestFolder(), { manifest: newer, key });
  const members = Object.fromEntries(
    readdirSync(signed()).map((name) => [name, readFileSync(join(signed(), name))] as const),
  );
  const archive = (files: Record<string, string | Uint8Array>) =>
    putFile(join(createTestFolder(), "a.zip"), zip({ ...members, ...files }));
  const changed = (change: (folder: string) => void) => {
    const folder = signed();
    change(folder);
    return folder;
  };
  const packages: [what: string, path: string, code: string][] = [
    ["nothing there", "/none.zip", "PLUGIN_INSTALL_FAILED"],
    ["no plug-in", createTestFolder(), "PLUGIN_INSTALL_FAILED"],
    ["no folder", join(signed(), "main.js"), "PLUGIN_INSTALL_FAILED"],
    ["an unsigned archive", writePluginZip(join(createTestFolder(), "a.zip")), "PLUGIN_SIGNATURE_REQUIRED"],
    ["an unsigned folder", writePlugin(createTestFolder()), "PLUGIN_SIGNATURE_UNTRUSTED"],
    [
      "a signer who only bears a known name",
      writePluginZip(join(createTestFolder(), "a.zip"), { key: createSigningKey() }),
      "PLUGIN_SIGNATURE_UNTRUSTED",
    ],
    ["a changed byte", archive({ "main.js": "export default  {};" }), "PLUGIN_PACKAGE_HASH_MISMATCH"],
    ["a changed folder", changed((path) => appendFileSync(join(path, "main.js"), " ")), "PLUGIN_PACKAGE_HASH_MISMATCH"],
    ["a bomb", archive({ "zeros.js": Buffer.alloc(17 * 1024 * 1024) }), "ARCHIVE_COMPRESSION_RATIO_LIMIT"],
    ["a path that climbs", archive({ "../evil.js": "" }), "ARCHIVE_UNSAFE_PATH"],
    ["a link", changed((path) => symlinkSync("/", join(path, "link"))), "PLUGIN_SIGNATURE_INVALID"],
    ["a later platform", zipOf({ ...newer, minAppVersion: "3.0.0" }), "PLUGIN_APP_VERSION_UNSUPPORTED"],
    ["an id that is no text", zipOf({ ...newer, id: 5 }), "PLUGIN_INSTALL_FAILED"],
    ["no archive", putFile(join(createTestFolder(), "a.zip"), "no archive"), "PLUGIN_INSTALL_FAILED"],
  ];
  for (const [what, path, code] of packages) {
    const { status, body } = await install(path);
    expect([what, body.code, status < 500 || /^(ARCHIVE|PLUGIN_INSTALL)/.test(code)]).toEqual([what, code, true]);
  }
  expect(installed()).toEqual({ tidier: "1.0.0" });
});

test("a plug-in of the release host comes with everything that it needs", async () => {
  const program = await openProgram();
  const { ask, install, zipOf, installed } = program;
  const { offer } = playReleaseHost(await openOutsideWorld(), program.key);
  offer({ id: "top", dependencies: { left: ">=1.0.0", right: "^2.0.0", there: "1.0.0" } });
  offer({ id: "left", dependencies: { base: "1.0.0" } });
  offer({ id: "right", dependencies: { base: "2.0.0" } });
  offer({ id: "base" });
  await install(zipOf({ id: "base" }));
  await install(zipOf({ id: "there" }));

  const { body: catalog } = await ask("GET /api/plugins/remote-catalog");
  expect(catalog).toMatchObject({ remote: true, source: `https://${RELEASE_HOST}/plugins/index.json` });
  expect(catalog.plugins).toHaveLength(4);
  const request = { pluginId: " top ", channel: "", version: "2.0.0" };
  const { body: plan } = await ask("POST /api/plugins/remote-dependency-plan", { ...request, pluginId: "left" });
  expect(plan.nodes).toMatchObject([
    { id: "base", action: "installed" },
    { id: "left", action: "install" },
  ]);
  const { body } = await ask("POST /api/plugins/install-remote", request);
  // "left" is content with the old one, but "right" isn't: the plan is refused rather than mended.
  expect(body.code).toBe("PLUGIN_DEPENDENCY_VERSION_CONFLICT");
  await ask("DELETE /api/plugins/base");
  expect((await ask("POST /api/plugins/install-remote", request)).body).toMatchObject({
    ok: true,
    pluginId: "top",
    source: "remote",
    channel: "stable",
    releaseVersion: "2.0.0",
    packageSha256: expect.stringMatching(/^[0-9a-f]{64}$/),
    installedPlugins: ["base", "left", "right", "top"],
    dependencyPlan: { installCount: 4, requestedVersion: "2.0.0" },
  });
  expect(installed()).toEqual({ base: "2.0.0", left: "2.0.0", right: "2.0.0", there: "1.0.0", top: "2.0.0" });
});

test("when the last of several packages can't be installed, all is as before", async () => {
  const program = await openProgram();
  const { ask, install, zipOf, installed, db, events } = program;
  const { host, packages, catalog, offer } = playReleaseHost(await openOutsideWorld(), program.key);
  host.get("/moved/top", (_req, res) => void res.send(packages.get("top")));
  host.get("/plugins/official/top/moved", (_req, res) => res.redirect("/moved/top"));
  host.get("/plugins/official/top/half", (_req, res) => breakOff(res, "half"));
  await install(zipOf({ id: "base" }));
  db.exec(`
    UPDATE plugin_registry SET enabled = 0, crashCount = 1;
    INSERT INTO plugin_tool_specs (tool_name, plugin_id, spec_json) VALUES ('base:sort', 'base', '{}');
  `);
  const state = () => [
    installed(),
    db.prepare("SELECT * FROM plugin_registry, plugin_tool_specs").all(),
    events.length,
  ];
  const before = state();

  const changeTo = (change: (content: Buffer) => Buffer) => () => packages.set("top", change(packages.get("top")!));
  const at = (path: string) => ({ release: { packageUrl: `https://${RELEASE_HOST}/${path}` } });
  const faults: [what: string, fault: Fault, status: number, code: string][] = [
    ["a changed byte", { spoil: changeTo((content) => content.fill(0, 50, 51)) }, 502, "PLUGIN_PACKAGE_HASH_MISMATCH"],
    ["a byte less", { spoil: changeTo((content) => content.subarray(1)) }, 502, "PLUGIN_PACKAGE_SIZE_MISMATCH"],
    ["a byte more", { spoil: changeTo((content) => Buffer.concat([content, content])) }, 502, "DOWNLOAD_TOO_LARGE"],
    ["no package", at("plugins/official/none/none"), 502, "PLUGIN_REMOTE_INSTALL_FAILED"],
    ["half a package", at("plugins/official/top/half"), 502, "DOWNLOAD_ABORTED"],
    ["another folder", at("plugins/official/../top"), 400, "PLUGIN_REMOTE_PATH_DENIED"],
    ["a way to another folder", at("plugins/official/top/moved"), 400, "PLUGIN_REMOTE_PATH_DENIED"],
    ["another host", { release: { packageUrl: "https://evil.example/" } }, 400, "PLUGIN_REMOTE_HOST_DENIED"],
    ["more than may be", { release: { bytes: 2 ** 30 } }, 400, "PLUGIN_PACKAGE_TOO_LARGE"],
    ["further needs", { release: { dependencies: {} } }, 400, "PLUGIN_DEPENDENCY_METADATA_MISMATCH"],
    ["a later platform", { manifest: { minAppVersion: "3.0.0" } }, 400, "PLUGIN_APP_VERSION_UNSUPPORTED"],
  ];
  for (const [what, { manifest, release, spoil }, status, code] of faults) {
    catalog.plugins = [];
    offer({ id: "base" });
    offer({ id: "top", dependencies: { base: "2.0.0" }, ...manifest }, release);
    spoil?.();
    const answer = await ask("POST /api/plugins/install-remote", { pluginId: "top" });
    expect([what, answer.status, answer.body.code]).toEqual([what, status, code]);
    expect([what, ...state()]).toEqual([what, ...before]);
  }
});

interface Fault {
  manifest?: object;
  release?: object;
  spoil?: () => void;
}

test("a catalogue that can't be used is refused", async () => {
  const program = await openProgram();
  const outside = await openOutsideWorld();
  const { ask } = program;
  expect(await ask("GET /api/plugins/remote-catalog")).toMatchObject({
    status: 502,
    body: { code: "PLUGIN_CATALOG_UNAVAILABLE" },
  });
  let answer: (res: Response) => void;
  outside.host(RELEASE_HOST).get("/plugins/index.json", (_req, res) => answer(res));
  const answers: [answer: typeof answer, status: number, code: string][] = [
    [(res) => void res.status(404).end(), 502, "PLUGIN_CATALOG_UNAVAILABLE"],
    [(res) => void res.send("<html>"), 400, "PLUGIN_REMOTE_CATALOG_INVALID"],
    [(res) => void res.json({ plugins: [] }), 502, "PLUGIN_DEPENDENCY_PLAN_FAILED"],
    [(res) => sendEndlessly(res), 400, "PLUGIN_CATALOG_TOO_LARGE"],
  ];
  for (const [given, status, code] of answers) {
    answer = given;
    const { body, ...plan } = await ask("POST /api/plugins/remote-dependency-plan", { pluginId: "top" });
    expect([plan.status, body.code]).toEqual([status, code]);
  }
});
