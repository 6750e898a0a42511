import { lstatSync, realpathSync } from "node:fs";
import type { Slicer } from "../../common/desktop-records.ts";
import { startProgram } from "../../server/core/outside-programs.ts";
import { isSameDesktopPath } from "../desktop-targets.ts";

/** Where the installers of known slicers put them. */
export const SLICER_CANDIDATES: readonly Slicer[] = [
  { name: "Bambu Studio", exe: "C:\\Program Files\\Bambu Studio\\bambu-studio.exe" },
  { name: "OrcaSlicer", exe: "C:\\Program Files\\OrcaSlicer\\orca-slicer.exe" },
  { name: "PrusaSlicer", exe: "C:\\Program Files\\PrusaSlicer\\prusa-slicer.exe" },
  { name: "Ultimaker Cura", exe: "C:\\Program Files\\Ultimaker Cura 5.9\\UltiMaker-Cura.exe" },
  { name: "Bambu Studio", exe: "C:\\Program Files (x86)\\Bambu Studio\\bambu-studio.exe" },
];

/** Whether the program is there itself. A link could stand for any other one. */
export function isInstalled({ exe }: Slicer): boolean {
  try {
    return lstatSync(exe).isFile() && isSameDesktopPath(realpathSync.native(exe), exe);
  } catch {
    return false;
  }
}

/** Fails when the slicer can't be started. From then on it runs on its own. */
export async function openInSlicer({ exe }: Slicer, modelPath: string): Promise<void> {
  await startProgram(exe, [modelPath]);
}
