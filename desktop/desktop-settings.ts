import { join } from "node:path";
import type { UnknownRecord } from "../common/exact-record.ts";
import { readRecordFile, replaceRecordFile } from "../server/core/record-file.ts";

/** The settings, straight from their file; none when it is missing or can't be read. */
export function readConfigMain(dataFolder: string): UnknownRecord {
  return readRecordFile(configPath(dataFolder)) ?? {};
}

/** Changes some settings and leaves the others. A file that can't be read stays as it is: the user may still mend it. */
export function writeConfigMain(dataFolder: string, patch: UnknownRecord): void {
  try {
    const settings = readRecordFile(configPath(dataFolder));
    if (settings === null) throw new Error("config.json can't be read");
    replaceRecordFile(configPath(dataFolder), { ...settings, ...patch });
  } catch (error) {
    console.error("[Main] writeConfigMain failed:", (error as Error).message);
  }
}

const configPath = (dataFolder: string) => join(dataFolder, "config.json");
