/*
 * Drives the desktop program from outside, as a child process with a user folder of its own. A
 * test reaches it over HTTP with the token "token", by messages that run scripts in the window's
 * page, or with keys pressed on the screen that all tests share. What a program needs at its
 * start, such as a plug-in, a keyring or a half-done export, is laid out before the launch. Where
 * the program is expected to end by itself, the test takes `launch` and awaits `ended`, because
 * `launchWindow` rejects when the process ends before it has started.
 */
import { type ChildProcess, spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { chmodSync, existsSync, mkdirSync, readdirSync, symlinkSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { basename, join } from "node:path";
import { json } from "node:stream/consumers";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { findFreePort } from "../testing/free-port.ts";
import { openTestKeyring } from "../testing/keyring.ts";
import { writePlugin } from "../testing/plugin-package.ts";
import { openTestScreen } from "../testing/screen.ts";
import { openSessionBus } from "../testing/session-bus.ts";
import { openPanel } from "../testing/tray.ts";
import { killWindow, launch, launchWindow, runInWindow } from "./desktop-program.ts";

let closeScreen: () => Promise<void>;
beforeAll(async () => {
  closeScreen = await openTestScreen();
});
afterAll(() => closeScreen());

test("one program has one window, whose server knows nobody else, and leaves nothing behind when it is killed", async () => {
  const userData = createTestFolder();
  const port = await findFreePort();
  const first = await launchWindow(port, userData);
  // No X-Local-Token goes along, unlike in the requests of the other tests, so being on the same
  // computer must not be enough.
  expect((await fetch(`http://127.0.0.1:${port}/api/models`)).status).toBe(401);

  // The second start has the same port and folder, and must give way to the first quietly: exit
  // code 0 and nothing on stderr.
  expect(await launch(port, userData).ended).toEqual({ exitCode: 0, errors: "" });

  // This is a check, too: it waits until no process has the user folder among its arguments, so a
  // browser that outlives the program fails the test.
  await killWindow(first, userData);
});

test("a key that is saved outlives a restart, and stands in no file", async () => {
  const [userData, port] = [createTestFolder(), await findFreePort()];
  // The same keyring has to serve both launches, or the second program couldn't read what the
  // first one has encrypted.
  onTestFinished(await openTestKeyring(createTestFolder()));
  // Reads the settings when called without a change, and posts the change otherwise.
  const settings = async (change?: object) => {
    const headers = { "X-Local-Token": "token", "Content-Type": "application/json" };
    const request = change ? { method: "POST", body: JSON.stringify(change) } : {};
    return (await fetch(`http://127.0.0.1:${port}/api/settings`, { ...request, headers })).json();
  };

  const first = await launchWindow(port, userData);
  expect(await settings({ mcpApiKey: "agent-key" })).toEqual({ ok: true, credentialStorage: "os-encrypted" });
  await killWindow(first, userData);
  // grep ends with 1 when it has searched and found nothing, but with 2 on an error, so a folder
  // that can't be read doesn't pass as one without the key.
  const search = spawnSync("grep", ["-rl", "agent-key", userData], { encoding: "utf8" });
  expect(search).toMatchObject({ stdout: "", status: 1 });

  const second = await launchWindow(port, userData);
  expect(await settings()).toMatchObject({ mcpApiKeySet: true });
  await killWindow(second, userData);
});

test("a plug-in's tool runs in the window's page for a caller from outside, and a forged answer counts for nothing", async () => {
  const [userData, port] = [createTestFolder(), await findFreePort()];
  writePlugin(join(userData, "renderer-plugins/tidier"));
  const program = await launchWindow(port, userData);
  const ask = async (method: string, path: string, body: object) => {
    const headers = { "X-Local-Token": "token", "Content-Type": "application/json" };
    return (await fetch(`http://127.0.0.1:${port}${path}`, { method, headers, body: JSON.stringify(body) })).json();
  };
  await ask("PUT", "/api/plugin-tools/tidier/sort", { description: "Sorts" });
  // The script only sets the handler and returns; the call comes afterwards from outside. The
  // handler awaits `forged`, so the false answer has been sent and refused before the true one is
  // given. Were it not awaited, the true answer could come first and the forgery would be tried on
  // a finished call.
  await runInWindow(
    program,
    `
    while (!window.pluginManager) await new Promise(requestAnimationFrame);
    const forged = new Promise((done) => desktopBridge.onInvokePluginTool(({ callId }) => {
      done(desktopBridge.postPluginToolResult(callId, "forged", null, "0".repeat(64)));
    }));
    __qvToolHandlers.set("tidier:sort", async ({ names }) => ({ sorted: names.sort(), forged: await forged }));`,
  );
  expect(await ask("POST", "/api/agent/tools/tidier:sort", { names: ["b", "a"] })).toEqual({
    ok: true,
    result: { sorted: ["a", "b"], forged: { ok: false } },
  });
  // The name goes in and comes back sorted, so the result is at least as long as the 300,000
  // characters sent. `forged` is settled since the first call and doesn't hold this one up.
  const long = await ask("POST", "/api/agent/tools/tidier:sort", { names: ["a".repeat(300_000)] });
  expect(long).toMatchObject({ error: "The tool's result is too large." });
  await killWindow(program, userData);
});

test("the page exports to a folder that it never sees, and a start tidies up after an export that was killed", async () => {
  const [userData, port, picked] = [createTestFolder(), await findFreePort(), createTestFolder()];
  putFile(join(userData, "downloads/lamp/lamp.stl"), "solid lamp");
  // An interrupted export by hand: a staging folder in the place of export, and a record in the
  // user folder that tells where it is. The start has to find the first through the second.
  const staging = join(picked, `.plivora-export-${randomUUID()}.part`);
  putFile(join(staging, "half.stl"));
  putFile(join(userData, "unfinished-exports/killed"), JSON.stringify({ staging }));
  // The `zenity` that `launch` puts first on the PATH prints this folder whenever a file dialog is
  // asked for.
  const program = await launchWindow(port, userData, { picked });
  expect(readdirSync(picked)).toEqual([]);

  const files = [{ name: "lamp.stl", localName: "lamp.stl", downloaded: true }];
  const request = { scopeLabel: "Lamp", assets: [{ id: "lamp", folder: "lamp", files }] };
  const answer = await runInWindow(
    program,
    `
    const told = [];
    desktopBridge.onExportToComputerProgress(({ status }) => told.push(status));
    const { capabilityId, displayName } = await desktopBridge.chooseExportDirectory();
    const payload = { runId: crypto.randomUUID(), capabilityId, request: ${JSON.stringify(request)} };
    const { status } = await desktopBridge.startExportToComputer(payload);
    return { displayName, status, told: [told[0], told.at(-1)] };`,
  );
  // The page gets the folder's last name and a capability, not its path. Of the progress only the
  // first and last reports are compared, since the number between them can vary.
  expect(answer).toEqual({ displayName: basename(picked), status: "completed", told: ["running", "completed"] });
  expect(readdirSync(join(picked, "Lamp"))).toEqual(["lamp.stl", "plivora-export.json"]);
  await killWindow(program, userData);
});

test("a crash reaches the collector of a user who has agreed, and the program goes on", async () => {
  const [userData, port] = [createTestFolder(), await findFreePort()];
  const reports: string[] = [];
  const collector = createServer(async (request, response) => {
    const { processType, message } = (await json(request)) as Record<string, string>;
    reports.push(`${processType}: ${message}`);
    response.end();
  }).listen(0, "127.0.0.1");
  // Until it listens, the server has no address, and the port is chosen by the system.
  await once(collector, "listening");
  onTestFinished(() => void collector.close());
  const address = `http://127.0.0.1:${(collector.address() as AddressInfo).port}/report`;
  const program = await launchWindow(port, userData, { env: { PLIVORA_CRASH_REPORT_URL: address } });

  program.send("fail"); // nobody has agreed yet
  // Messages arrive in order, so once this answer is back the mistake above has been made. Without
  // it, the consent below could overtake the mistake.
  await runInWindow(program, "return 1;");
  const headers = { "X-Local-Token": "token", "Content-Type": "application/json" };
  const request = { method: "POST", headers, body: JSON.stringify({ crashReportsEnabled: true }) };
  expect((await fetch(`http://127.0.0.1:${port}/api/settings`, request)).status).toBe(200);
  expect(reports).toEqual([]);
  program.send("fail");
  // One mistake is reported twice, as "main" and as "server"; sorting makes the order of arrival
  // irrelevant. The user's name in the path must have been replaced.
  await expect
    .poll(() => reports.toSorted())
    .toEqual(["main", "server"].map((type) => `${type}: a mistake in /home/[user]`));
  program.send("crash");
  await expect.poll(() => reports.at(-1)).toMatch(/^renderer: render-process-gone: \w+/);
  await killWindow(program, userData);
});

test("a closed window waits in the tray and ends from there, but shows first what would be lost; without a panel closing ends it", async () => {
  onTestFinished(await openSessionBus());
  const [userData, port] = [createTestFolder(), await findFreePort()];
  // xdotool succeeds only if it finds a visible window of this class, so a hidden one counts as
  // gone.
  const isShown = () => spawnSync("xdotool", ["search", "--onlyvisible", "--class", "Plivora"]).status === 0;
  const hasTray = (program: ChildProcess) =>
    runInWindow(program, "return (await desktopBridge.getAppVersion()).hasTray;");
  const start = async () => {
    const { process, isStarted, ended } = launch(port, userData);
    await isStarted;
    await expect.poll(isShown).toBe(true);
    return { process, ended };
  };
  /** Once, when the window has the keyboard: a further press could close it after it was shown again. */
  const pressClose = () => {
    spawnSync("xdotool", "search --onlyvisible --class Plivora windowactivate --sync".split(" "));
    spawnSync("xdotool", ["key", "alt+F4"]); // in one call with the search, the window manager wouldn't hear the keys
  };
  // Expects the program to live on in the tray, so it isn't used for the second program, which
  // closing ends.
  const hide = async () => {
    pressClose();
    await expect.poll(isShown).toBe(false);
  };

  const first = await start();
  expect(await hasTray(first.process)).toBe(false);
  const panel = await openPanel();
  // The panel came after the program, which must notice it without a restart.
  await expect.poll(() => hasTray(first.process)).toBe(true);
  await hide();
  await panel.pressIcon();
  await expect.poll(isShown).toBe(true);

  // The page now objects to being left. Hiding doesn't leave it, so the window still closes to the
  // tray; "Quit" would, so the window comes back instead. With the handler removed, the same
  // "Quit" ends the program.
  await runInWindow(first.process, "onbeforeunload = (event) => event.preventDefault();");
  await hide();
  await panel.press("Quit");
  await expect.poll(isShown).toBe(true);
  await runInWindow(first.process, "onbeforeunload = null;");
  await panel.press("Quit");
  expect((await first.ended).exitCode).toBe(0);

  panel.close();
  const second = await start();
  pressClose();
  expect((await second.ended).exitCode).toBe(0);
});

test("in a browser that is a snap the window opens, and the library gets what a tab downloads", async () => {
  const [home, port] = [createTestFolder(), await findFreePort()];
  const userData = join(home, ".local/share/plivora");
  mkdirSync(userData, { recursive: true });
  // Like a real one, it keeps nothing outside of its own folder.
  const script = `#!/bin/sh\ncase "$1" in *=${home}/snap/chromium/common/*) exec "${process.env.CHROMIUM_PATH}" "$@";; esac\nexit 1\n`;
  // The browser starts only if its first argument names a folder below snap/chromium/common; with
  // one in .local/share the script ends with 1. The path of the real browser is written into the
  // script now, because the program gets a CHROMIUM_PATH that leads back to this script.
  const snap = putFile(join(home, "bin/snap"), script);
  chmodSync(snap, 0o755);
  symlinkSync(snap, join(home, "bin/chromium"));
  // Every address but /lamp.stl answers with a page that goes straight to /lamp.stl, so opening
  // the tab is enough to start the download.
  const site = createServer(({ url }, response) => {
    response.setHeader("Content-Type", url === "/lamp.stl" ? "model/stl" : "text/html");
    response.end(url === "/lamp.stl" ? "solid lamp" : '<script>location.href = "/lamp.stl"</script>');
  }).listen(0, "127.0.0.1");
  await once(site, "listening");
  onTestFinished(() => void site.close());

  const env = { HOME: home, CHROMIUM_PATH: join(home, "bin/chromium") };
  const program = await launchWindow(port, userData, { env });
  await runInWindow(
    program,
    `
    while (!window.openBrowserTab) await new Promise(requestAnimationFrame);
    openBrowserTab("site", "http://127.0.0.1:${(site.address() as AddressInfo).port}/");`,
  );
  await expect.poll(() => existsSync(join(userData, "downloads/lamp.stl"))).toBe(true);
  expect(readdirSync(userData)).not.toContain("incoming");
  // By `home` rather than `userData`: the browser's own folder lies under snap, and its processes
  // needn't mention the user folder.
  await killWindow(program, home);
});

test("a port that another program has ends the start with one line", async () => {
  const stranger = createServer().listen(0, "127.0.0.1");
  await once(stranger, "listening");
  const { port } = stranger.address() as { port: number };
  // The stranger keeps the port until the program has ended. All of stderr is compared, so a stack
  // trace or a second line would fail.
  const { exitCode, errors } = await launch(port, createTestFolder()).ended;
  stranger.close();
  expect(exitCode).toBe(1);
  expect(errors).toBe('{"stage":"ADMISSION","category":"PORT_OCCUPIED","code":"DESKTOP_PORT_OCCUPIED"}\n');
});
