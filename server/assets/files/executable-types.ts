import { extToFileType } from "../../../common/asset-types.ts";

const EXECUTABLE_TYPES = ["exe", "bat", "cmd", "sh", "ps1", "msi", "dll", "com"];

/** Whether a file could run as a program: a click on it in the library opens it. */
export function isExecutable(filename: string): boolean {
  return EXECUTABLE_TYPES.includes(extToFileType(filename));
}
