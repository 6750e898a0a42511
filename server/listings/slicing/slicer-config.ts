import { resolve } from "node:path";
import { readRecordFile, replaceRecordFile } from "../../core/record-file.ts";

/** Which slicer the user wants. A file that was edited by hand may hold more, and callers see all of it. */
type SlicerConfig = { customPath?: unknown; useCli?: unknown; [more: string]: unknown };

const FILE = "slicer-config.json";

/** The file lies in the working folder, whichever that is when this is called. */
export function createSlicerConfigStore() {
  const path = resolve(FILE);
  return { loadSlicerConfig, saveSlicerConfig };

  function loadSlicerConfig(): SlicerConfig {
    return readRecordFile(path) ?? { customPath: "", useCli: false };
  }

  function saveSlicerConfig(config: { customPath: string; useCli: boolean }): void {
    replaceRecordFile(path, config);
  }
}
