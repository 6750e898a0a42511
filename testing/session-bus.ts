import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { setEnvironment } from "./environment.ts";

/**
 * Logs a user in: programs started from now on find the bus over which a desktop's programs speak. What it starts itself
 * gets `env` and no more: with a screen, it could put questions to whoever runs the tests. Answers how to log out.
 */
export async function openSessionBus(env: NodeJS.ProcessEnv = {}): Promise<() => Promise<void>> {
  const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
    env: { PATH: process.env.PATH, ...env },
    stdio: ["ignore", "pipe", "ignore"],
  });
  const [address] = await once(createInterface({ input: bus.stdout }), "line");
  const restoreEnvironment = setEnvironment({ DBUS_SESSION_BUS_ADDRESS: address });
  return async () => {
    const closed = once(bus, "close"); // by what it has started, too, which has the same output
    if (bus.kill()) await closed;
    restoreEnvironment();
  };
}
