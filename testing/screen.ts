import { type ChildProcess, spawn } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { setEnvironment } from "./environment.ts";

/** A screen that nobody sees, with a window manager; programs started from now on use it. Answers how to take it away. */
export async function openTestScreen(): Promise<() => Promise<void>> {
  // Left to itself the server can take a number whose files in /tmp belong to one in another network namespace.
  const display = `:${randomInt(1000, 50_000)}`;
  // A busy machine lets go of a key late: without "-r", it would be typed several times.
  const server = spawn("Xvfb", [display, "-r", "-displayfd", "1", "-screen", "0", "1600x1000x24"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  await once(createInterface({ input: server.stdout }), "line");
  const restoreEnvironment = setEnvironment({ DISPLAY: display });
  const manager = spawn("openbox", { stdio: "ignore" });
  await once(manager, "spawn");
  return async () => {
    await end(manager);
    await end(server);
    restoreEnvironment();
  };
}

async function end(program: ChildProcess): Promise<void> {
  const ended = once(program, "exit");
  if (program.kill()) await ended;
}
