import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { setEnvironment } from "./environment.ts";

/** A screen that nobody sees, with a window manager; programs started from now on use it. Answers how to take it away. */
export async function openTestScreen(): Promise<() => Promise<void>> {
  const server = spawn("Xvfb", ["-displayfd", "1", "-screen", "0", "1600x1000x24"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  const [number] = await once(createInterface({ input: server.stdout }), "line");
  const restoreEnvironment = setEnvironment({ DISPLAY: `:${number}` });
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
