import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { chmodSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import { expect, vi } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";

interface LaunchOptions {
  /** The button that is pressed in every dialog; without one they are closed at once. */
  pressed?: string;
  /** The file that is picked wherever one can be. */
  picked?: string;
  env?: Record<string, string>;
}

/** Starts the desktop program, whose window needs a screen. */
export function launch(port: number, userData: string, { pressed = "", picked = "", env: own }: LaunchOptions = {}) {
  const dialogs = createTestFolder();
  const pick = picked && `if [ "$1" = --file-selection ]; then echo "${picked}"; exit; fi`;
  const press = pressed && `echo "${pressed}"; exit 1`;
  chmodSync(putFile(join(dialogs, "zenity"), `#!/bin/sh\n${pick}\n${press}\n`), 0o755);
  const { PORT: _, PLIVORA_DATA_DIR: __, ...env } = process.env;
  const child = spawn(process.execPath, ["e2e/desktop-program.mjs", String(port), userData], {
    // a start removes staging folders, which may be another program's in the usual place
    env: { ...env, ...own, PATH: `${dialogs}:${env.PATH}`, TMPDIR: userData },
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

export async function launchWindow(port: number, userData: string, options?: LaunchOptions): Promise<ChildProcess> {
  const { process, isStarted, ended } = launch(port, userData, options);
  await Promise.race([isStarted, ended.then(({ errors }) => Promise.reject(new Error(errors)))]);
  return process;
}

/** Until its browser has gone, too. */
export async function killWindow(program: ChildProcess, userData: string): Promise<void> {
  program.kill("SIGKILL");
  await vi.waitFor(() => expect(processesOf(userData)).toBe(0));
}

const processesOf = (userData: string) => spawnSync("ps", ["-eo", "args"]).stdout.toString().split(userData).length - 1;

/** Runs a script in the page of the program's window, and answers what it returns. */
export async function runInWindow(program: ChildProcess, script: string): Promise<unknown> {
  const answer = await tell(program, `(async () => { ${script} })()`);
  const { result, exceptionDetails } = answer as { result: { value?: unknown }; exceptionDetails?: object };
  if (exceptionDetails) throw new Error(JSON.stringify(exceptionDetails));
  return result.value;
}

/** A ticket with which a browser can be paired with the program. */
export function mintTicket(program: ChildProcess): Promise<unknown> {
  return tell(program, "mint");
}

function tell(program: ChildProcess, message: string): Promise<unknown> {
  return new Promise((done) => {
    program.once("message", done);
    program.send(message);
  });
}
