import { existsSync } from "node:fs";
import { homedir } from "node:os";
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

/** On a Mac each program is a folder with its own name inside. */
const MAC_PLACES = ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"].map(
  (name) => `${name}.app/Contents/MacOS/${name}`,
);

/** The path of an installed browser of the Chromium family; CHROMIUM_PATH can name another one. */
export function findBrowser(platform: NodeJS.Platform = process.platform): string | undefined {
  return process.env.CHROMIUM_PATH || listCandidates(platform).find((path) => existsSync(path));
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
