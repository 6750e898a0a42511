import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { runSlicerProgram } from "./slicer-run.ts";

type SlicerType = "orca" | "prusa" | "bambu";

export interface SlicerInfo {
  type: SlicerType;
  /** A path, or the name of a command. */
  path: string;
  /** With the slicer's name; "unknown" when it doesn't say, null when it doesn't answer. */
  version: string | null;
}

const ANSWER_TIME_MS = 5000;

/** Where installers put them, the preferred slicer first. */
const LINUX_PATHS = [
  "/usr/bin/orca-slicer",
  "/usr/local/bin/orca-slicer",
  "/opt/OrcaSlicer/orca-slicer",
  "/usr/bin/prusa-slicer",
  "/usr/local/bin/prusa-slicer",
  "/usr/bin/bambu-studio",
  "/opt/BambuStudio/bambu-studio",
];
const MAC_PATHS = [
  "/Applications/OrcaSlicer.app/Contents/MacOS/OrcaSlicer",
  "/Applications/PrusaSlicer.app/Contents/MacOS/PrusaSlicer",
  "/Applications/BambuStudio.app/Contents/MacOS/BambuStudio",
];
const { LOCALAPPDATA } = process.env;
const WINDOWS_PATHS = [
  "C:\\Program Files\\OrcaSlicer\\orca-slicer.exe",
  "C:\\Program Files\\OrcaSlicer\\OrcaSlicer.exe",
  "C:\\Program Files (x86)\\OrcaSlicer\\orca-slicer.exe",
  ...(LOCALAPPDATA ? [`${LOCALAPPDATA}\\Programs\\OrcaSlicer\\orca-slicer.exe`] : []),
  "D:\\Program Files\\OrcaSlicer\\orca-slicer.exe",
  "C:\\Program Files\\PrusaSlicer\\prusa-slicer.exe",
  "C:\\Program Files (x86)\\PrusaSlicer\\prusa-slicer.exe",
  "D:\\Program Files\\PrusaSlicer\\prusa-slicer.exe",
  "C:\\Program Files\\Bambu Studio\\bambu-studio.exe",
  "D:\\Program Files\\Bambu Studio\\bambu-studio.exe",
];
const PATHS: Partial<Record<NodeJS.Platform, readonly string[]>> = { linux: LINUX_PATHS, darwin: MAC_PATHS };
const COMMANDS = ["orca-slicer", "prusa-slicer", "bambu-studio"];
const NAME_AND_VERSION = /(orca-slicer|prusa-?slicer|bambustudio)[ -]?(\d+\.\d+[\d.]*)/i;

/** Finds an installed slicer; one at the given path comes first. */
export async function detectSlicer(customPath?: string): Promise<SlicerInfo | null> {
  const installed = [customPath ?? "", ...(PATHS[process.platform] ?? WINDOWS_PATHS)].find(
    (path) => path && existsSync(path),
  );
  if (installed) return { type: guessSlicerType(installed), path: installed, version: await askVersion(installed) };
  for (const command of COMMANDS) {
    const version = await askVersion(command);
    if (version) return { type: guessSlicerType(command), path: command, version };
  }
  return null;
}

/** A program that was found by its path must be called by a whole one: a bare name would be looked up as a command. */
export function programOf({ path }: Pick<SlicerInfo, "path">): string {
  return existsSync(path) ? resolve(path) : path;
}

/** Null when there is no such program, or it has nothing to say for too long. */
async function askVersion(path: string): Promise<string | null> {
  try {
    const run = await runSlicerProgram(programOf({ path }), ["--help"], { timeoutMs: ANSWER_TIME_MS });
    if (!run) return null;
    const [, name, version] = NAME_AND_VERSION.exec(run.output + run.messages) ?? [];
    return name ? `${name} ${version}` : "unknown";
  } catch {
    return null;
  }
}

function guessSlicerType(path: string): SlicerType {
  const types: SlicerType[] = ["orca", "prusa", "bambu"];
  return types.find((type) => path.toLowerCase().includes(type)) ?? "orca";
}
