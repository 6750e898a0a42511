import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { once } from "node:events";
import { dirname } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { findCommandByOlderType } from "./renamed-types.ts";

/** The environment for programs that aren't ours: without the launch's write token and the user's keys. */
export function environmentForOutsidePrograms(): NodeJS.ProcessEnv {
  const isSecret = (name: string) => name === "PLIVORA_LOCAL_TOKEN" || /^PLIVORA_.*_API_KEY$/.test(name);
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !isSecret(name.toUpperCase())));
}

/** Shows an address in the browser that the user prefers. Without one nothing happens. */
export function openInBrowser(url: string): void {
  openWithSystem(url).catch(() => {});
}

/** Opens an address, a file or a folder the way the system does for its user; fails when there is nothing for it. */
export async function openWithSystem(target: string): Promise<void> {
  const command =
    process.platform === "linux" ? await findCommandByOlderType(target, environmentForOutsidePrograms()) : null;
  const [program, ...args] = command ?? [STARTERS[process.platform] ?? "xdg-open", target];
  return start(program!, args);
}

/** Shows the file in the file manager, marked where the system knows how to. */
export function showInFileManager(path: string): Promise<void> {
  if (process.platform === "win32") return start("explorer.exe", ["/select,", path]);
  if (process.platform === "darwin") return start("open", ["-R", path]);
  return openWithSystem(dirname(path));
}

const STARTERS: Partial<Record<NodeJS.Platform, string>> = { win32: "explorer.exe", darwin: "open" };

/** An opener that finds no program for its target says so within this time; others may run as long as the program. */
const REFUSAL_TIME_MS = 2000;

const nothingOpens = (target: string) => new Error(`There is no program to open it: ${target}`);

/** The last argument is the target. */
async function start(program: string, args: string[]): Promise<void> {
  const target = args.at(-1)!;
  if (process.platform === "win32") {
    // Explorer splits its line at commas, also in names, unless they stand in quotes. Its exit code means nothing.
    await startProgram(program, [`${args.slice(0, -1).join("")}"${target}"`], { windowsVerbatimArguments: true });
    return;
  }
  const opener = await startProgram(program, args);
  const [exitCode] = await Promise.race([once(opener, "exit"), wait(REFUSAL_TIME_MS, [0], { ref: false })]);
  if (exitCode) throw nothingOpens(target);
}

/**
 * Starts a program that goes on without us; fails when it can't be started. No shell reads the arguments, so nothing in
 * a file's name can become a command.
 */
export async function startProgram(
  program: string,
  args: readonly string[],
  options: Pick<SpawnOptions, "windowsVerbatimArguments"> = {},
): Promise<ChildProcess> {
  const started = spawn(program, args, {
    ...options,
    env: environmentForOutsidePrograms(),
    detached: true,
    stdio: "ignore",
  });
  started.unref();
  await once(started, "spawn");
  return started;
}
