import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { chmodSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { openTestKeyring } from "../testing/keyring.ts";
import { writePlugin } from "../testing/plugin-package.ts";
import { openTestScreen } from "../testing/screen.ts";
import { findFreePort } from "./plivora.ts";

let closeScreen: () => Promise<void>;
beforeAll(async () => {
  closeScreen = await openTestScreen();
});
afterAll(() => closeScreen());

/** Starts the desktop program. Its dialogs are closed at once. */
function launch(port: number, userData: string) {
  const dialogs = createTestFolder();
  chmodSync(putFile(join(dialogs, "zenity"), "#!/bin/sh\n"), 0o755);
  const { PORT: _, PLIVORA_DATA_DIR: __, ...env } = process.env;
  const child = spawn(process.execPath, ["e2e/desktop-program.mjs", String(port), userData], {
    // a start removes staging folders, which may be another program's in the usual place
    env: { ...env, PATH: `${dialogs}:${env.PATH}`, TMPDIR: userData },
    stdio: ["ignore", "pipe", "pipe", "ipc"],
  });
  const lines = createInterface({ input: child.stdout! });
  const isStarted = new Promise<void>((resolve) => lines.on("line", (line) => line === "started" && resolve()));
  const ended = Promise.all([once(child, "exit"), text(child.stderr!)]).then(([[exitCode], errors]) => ({
    exitCode,
    errors,
  }));
  return { process: child, isStarted, ended };
}

async function launchWindow(port: number, userData: string) {
  const { process, isStarted, ended } = launch(port, userData);
  await Promise.race([isStarted, ended.then(({ errors }) => Promise.reject(new Error(errors)))]);
  return process;
}

/** Until its browser has gone, too. */
async function killWindow(program: ChildProcess, userData: string) {
  program.kill("SIGKILL");
  await vi.waitFor(() => expect(processesOf(userData)).toBe(0), 5000);
}

const processesOf = (userData: string) => spawnSync("ps", ["-eo", "args"]).stdout.toString().split(userData).length - 1;

test("one program has one window, whose server knows nobody else, and leaves nothing behind when it is killed", async () => {
  const userData = createTestFolder();
  const port = await findFreePort();
  const first = await launchWindow(port, userData);
  expect((await fetch(`http://127.0.0.1:${port}/api/models`)).status).toBe(401);

  expect(await launch(port, userData).ended).toEqual({ exitCode: 0, errors: "" });

  await killWindow(first, userData);
});

test("a key that is saved outlives a restart, and stands in no file", async () => {
  const [userData, port] = [createTestFolder(), await findFreePort()];
  onTestFinished(await openTestKeyring(createTestFolder()));
  const settings = async (change?: object) => {
    const headers = { "X-Local-Token": "token", "Content-Type": "application/json" };
    const request = change ? { method: "POST", body: JSON.stringify(change) } : {};
    return (await fetch(`http://127.0.0.1:${port}/api/settings`, { ...request, headers })).json();
  };

  const first = await launchWindow(port, userData);
  expect(await settings({ mcpApiKey: "agent-key" })).toEqual({ ok: true, credentialStorage: "os-encrypted" });
  await killWindow(first, userData);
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
  program.send(`desktopBridge.onInvokePluginTool(async ({ callId, toolName, args, nonce }) => {
    const forged = await desktopBridge.postPluginToolResult(callId, "forged", null, "0".repeat(64));
    const answer = { toolName, sorted: args.names.sort(), forged };
    await desktopBridge.postPluginToolResult(callId, answer, null, nonce);
  })`);
  await once(program, "message");
  expect(await ask("POST", "/api/agent/tools/tidier:sort", { names: ["b", "a"] })).toEqual({
    ok: true,
    result: { toolName: "tidier:sort", sorted: ["a", "b"], forged: { ok: false } },
  });
  await killWindow(program, userData);
});

test("a port that another program has ends the start with one line", async () => {
  const stranger = createServer().listen(0, "127.0.0.1");
  await once(stranger, "listening");
  const { port } = stranger.address() as { port: number };
  const { exitCode, errors } = await launch(port, createTestFolder()).ended;
  stranger.close();
  expect(exitCode).toBe(1);
  expect(errors).toBe('{"stage":"ADMISSION","category":"PORT_OCCUPIED","code":"DESKTOP_PORT_OCCUPIED"}\n');
});
