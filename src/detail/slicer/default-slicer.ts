import type { Slicer } from "../../../common/desktop-records.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { readStored, writeStored } from "../../shell/page-storage.ts";

const KEY = "plivora.defaultSlicer";

/** Stands for whatever program the operating system opens a file with. */
export const SYSTEM_SLICER = "system";

/** "system", or the program of a slicer that was installed when it was chosen. */
function readDefaultSlicer(): string | null {
  return readStored(KEY) || null;
}

export function hasDefaultSlicer(): boolean {
  return readDefaultSlicer() !== null;
}

export function rememberSlicer(slicer: string): void {
  writeStored(KEY, slicer);
}

export async function detectInstalledSlicers(): Promise<Slicer[]> {
  try {
    const slicers = await desktopBridge()?.detectSlicers?.();
    return Array.isArray(slicers) ? slicers : [];
  } catch {
    return []; // the system's own program can still open the file
  }
}

/** The slicer that opens a file without a question; null when the user has to choose. */
export function slicerWithoutQuestion(slicers: readonly Slicer[]): string | null {
  const chosen = readDefaultSlicer();
  if (chosen === SYSTEM_SLICER || slicers.some(({ exe }) => exe === chosen)) return chosen;
  return chosen === null && slicers.length === 1 ? slicers[0]!.exe : null;
}
