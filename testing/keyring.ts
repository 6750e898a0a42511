import { join } from "node:path";
import { putFile } from "./folders.ts";
import { openSessionBus } from "./session-bus.ts";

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
  return openSessionBus({ XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder });
}
