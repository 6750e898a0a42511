import { existsSync, readFileSync, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, delimiter, join } from "node:path";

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

/** On a Mac each program is a folder with its own name inside. */
const MAC_PLACES = ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"].map(
  (name) => `${name}.app/Contents/MacOS/${name}`,
);

const LONGEST_SCRIPT_BYTES = 10_000;

/** The path of an installed browser of the Chromium family; CHROMIUM_PATH can name another one. */
export function findBrowser(platform: NodeJS.Platform = process.platform): string | undefined {
  if (process.env.CHROMIUM_PATH) return process.env.CHROMIUM_PATH;
  const installed = listCandidates(platform).filter((path) => existsSync(path));
  return installed.find((path) => !snapBehind(path)) ?? installed[0];
}

/**
 * Where the browser can keep files for us: in the user's own folder for this program. Only a snap, such as Ubuntu's
 * Chromium, may not write to hidden folders, and gets one in its own.
 */
export function folderForBrowser(userData: string): string {
  const snap = snapBehind(findBrowser() ?? "");
  return snap ? join(homedir(), "snap", snap, "common", basename(userData)) : userData;
}

/** The name of the snap that a command starts: as a link to the program that starts all of them, or by a script. */
function snapBehind(command: string): string | undefined {
  if (process.platform !== "linux" || !existsSync(command)) return undefined;
  if (basename(realpathSync(command)) === "snap") return basename(command);
  const file = statSync(command);
  const isScript = file.isFile() && file.size < LONGEST_SCRIPT_BYTES;
  return isScript ? /\/snap\/bin\/([\w-]+)/.exec(readFileSync(command, "utf8"))?.[1] : undefined;
}

function listCandidates(platform: NodeJS.Platform): string[] {
  const { env } = process;
  const folders = (names: string[]) => names.flatMap((name) => env[name] ?? []);
  if (platform === "win32") {
    return combine(folders(["ProgramFiles(x86)", "ProgramFiles", "LOCALAPPDATA"]), WINDOWS_PLACES);
  }
  const onPath = combine((env.PATH ?? "").split(delimiter), NAMES);
  if (platform !== "darwin") return onPath;
  return [...combine(["/Applications", join(homedir(), "Applications")], MAC_PLACES), ...onPath];
}

/** The names come first: a better browser in a later folder wins. */
function combine(folders: readonly string[], names: readonly string[]): string[] {
  return names.flatMap((name) => folders.map((folder) => join(folder, name)));
}
