import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/** Where the user's other browsers put what they download: desktops give this folder a name in the user's language. */
export function userDownloadsFolder(): string {
  const settings = join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "user-dirs.dirs");
  const [, folder] = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(readIfThere(settings)) ?? [];
  return folder ? folder.replace("$HOME", homedir()) : join(homedir(), "Downloads");
}

function readIfThere(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}
