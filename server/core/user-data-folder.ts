import { homedir } from "node:os";
import { join } from "node:path";

/** The user's own folder for this program, where their system keeps such folders. Libraries lie there by themselves. */
export function userDataFolder(): string {
  const { env, platform } = process;
  if (platform === "win32") return join(env.APPDATA ?? join(homedir(), "AppData/Roaming"), "Plivora");
  if (platform === "darwin") return join(homedir(), "Library/Application Support/Plivora");
  return join(env.XDG_DATA_HOME || join(homedir(), ".local/share"), "plivora");
}
