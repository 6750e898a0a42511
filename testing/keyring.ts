import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setEnvironment } from "./environment.ts";
import { putFile } from "./folders.ts";

/**
 * Logs a user in whose keyring lies in the folder; programs started from now on reach it. While it is locked, every
 * question for its password is answered as if the user had cancelled it. Answers how to log out.
 */
export async function openTestKeyring(folder: string, { isLocked = false } = {}): Promise<() => Promise<void>> {
  const keyring = isLocked ? "gnome-keyring-daemon --start" : "printf password | gnome-keyring-daemon --unlock";
  putFile(
    join(folder, "dbus-1/services/org.freedesktop.secrets.service"),
    `[D-BUS Service]\nName=org.freedesktop.secrets\nExec=/bin/sh -c "${keyring} --foreground --components=secrets"\n`,
  );
  const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
    // No more than this: with a screen, the questions would be put to whoever runs the tests.
    env: { PATH: process.env.PATH, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder },
    stdio: ["ignore", "pipe", "ignore"],
  });
  const [address] = await once(createInterface({ input: bus.stdout }), "line");
  const restoreEnvironment = setEnvironment({ DBUS_SESSION_BUS_ADDRESS: address });
  return async () => {
    const closed = once(bus, "close"); // by the keyring, too, which has the same output
    if (bus.kill()) await closed;
    restoreEnvironment();
  };
}
