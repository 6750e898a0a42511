import { stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { isInOneOf } from "../folder/portable-path.ts";

const SYSTEM_FOLDERS = ["C:/Windows", "C:/Program Files", "C:/Program Files (x86)"];

/** The absolute path of a folder that the user wants to have watched; throws what to tell when it can't be. */
export async function chooseWatchFolder(path: string): Promise<string> {
  const rootPath = resolve(path);
  if (dirname(rootPath) === rootPath) {
    throw new Error("Watching an entire drive is not allowed. Choose a project folder.");
  }
  const { SystemRoot = "", WINDIR = "" } = process.env;
  if (isInOneOf([...SYSTEM_FOLDERS, SystemRoot, WINDIR], rootPath)) {
    throw new Error("System folders cannot be watched. Choose a folder containing your assets.");
  }
  if (!(await stat(rootPath)).isDirectory()) throw new Error("Choose a folder to watch.");
  return rootPath;
}
