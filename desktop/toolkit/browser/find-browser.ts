import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

const NAMES = [
  "chromium",
  "google-chrome",
  "chromium-browser",
  "google-chrome-stable",
  "microsoft-edge",
  "brave-browser",
];

/** Below the folders for programs. Every Windows has the first. */
const WINDOWS_PLACES = [
  "Microsoft\\Edge\\Application\\msedge.exe",
  "Google\\Chrome\\Application\\chrome.exe",
  "Chromium\\Application\\chrome.exe",
];

/** The path of an installed browser of the Chromium family; CHROMIUM_PATH can name another one. */
export function findBrowser(): string | undefined {
  const { env, platform } = process;
  const folders = (names: string[]) => names.flatMap((name) => env[name] ?? []);
  const candidates =
    platform === "win32"
      ? combine(folders(["ProgramFiles(x86)", "ProgramFiles", "LOCALAPPDATA"]), WINDOWS_PLACES)
      : combine((env.PATH ?? "").split(delimiter), NAMES);
  return env.CHROMIUM_PATH || candidates.find((path) => existsSync(path));
}

/** The names come first: a better browser in a later folder wins. */
function combine(folders: readonly string[], names: readonly string[]): string[] {
  return names.flatMap((name) => folders.map((folder) => join(folder, name)));
}
