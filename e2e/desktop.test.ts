import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { chmodSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";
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
    stdio: ["ignore", "pipe", "pipe"],
  });
  const lines = createInterface({ input: child.stdout });
  const isStarted = new Promise<void>((resolve) => lines.on("line", (line) => line === "started" && resolve()));
  const ended = Promise.all([once(child, "exit"), text(child.stderr)]).then(([[exitCode], errors]) => ({
    exitCode,
    errors,
  }));
  return { process: child, isStarted, ended };
}

const processesOf = (userData: string) => spawnSync("ps", ["-eo", "args"]).stdout.toString().split(userData).length - 1;

test("one program has one window, whose server knows nobody else, and leaves nothing behind when it is killed", async () => {
  const userData = createTestFolder();
  const port = await findFreePort();
  const first = launch(port, userData);
  await Promise.race([first.isStarted, first.ended.then(({ errors }) => Promise.reject(new Error(errors)))]);
  expect((await fetch(`http://127.0.0.1:${port}/api/models`)).status).toBe(401);

  expect(await launch(port, userData).ended).toEqual({ exitCode: 0, errors: "" });

  first.process.kill("SIGKILL");
  await vi.waitFor(() => expect(processesOf(userData)).toBe(0), 5000);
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
