import { existsSync, readFileSync, renameSync, statSync } from "node:fs";
import { isStillWritten, stillWritten } from "./files-at-rest.ts";
import { freeNameWithUnderscore } from "./free-name.ts";
import { whenScannedSync } from "./held-files.ts";
import { replaceFile } from "./replace-file.ts";

/**
 * The value of a JSON file, or undefined when there is none. A file that holds no JSON is renamed, so that the next
 * write can't destroy what the user may still want to save from it. One that an editor is just saving has to wait.
 */
export function readJsonFile(path: string): unknown {
  let text: string;
  try {
    text = whenScannedSync(() => readFileSync(path, "utf8"));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch {
    if (isStillWritten(statSync(path))) throw stillWritten();
    setAside(path);
    return undefined;
  }
}

export function writeJsonFile(path: string, value: unknown, options?: { mode?: number }): void {
  replaceFile(path, JSON.stringify(value, null, 2), options);
}

function setAside(path: string): void {
  const time = new Date().toISOString().replace(/[:.]/g, "-");
  const target = freeNameWithUnderscore(`${path}.unreadable-${time}`, existsSync);
  renameSync(path, target);
  console.warn(`[files] ${path} is no valid JSON; it was kept as ${target}`);
}
