import nodePath, { type PlatformPath } from "node:path";
import { comparablePath, isInOneOf } from "./portable-path.ts";

const SYSTEM_FOLDERS = [
  "C:/Windows",
  "C:/Program Files",
  "C:/Program Files (x86)",
  "C:/Windows/System32",
  "/etc",
  "/root",
  "/sys",
  "/proc",
  "/boot",
  "/usr/bin",
  "/bin",
  "/sbin",
];

/** Why a folder that a caller names may not be imported; null when it may. Nobody says that it exists. */
export function validateFolderPath(folderPath: unknown, path: PlatformPath = nodePath): string | null {
  if (typeof folderPath !== "string" || !folderPath) return "folderPath required";
  if (!path.isAbsolute(folderPath)) return "folderPath must be absolute";
  const resolved = path.resolve(folderPath);
  const { SystemRoot = "", WINDIR = "" } = process.env;
  const systemFolders = [...SYSTEM_FOLDERS, SystemRoot, WINDIR];
  // As given too: a path that only passes through a system folder on its way is refused like one that ends there.
  if (isInOneOf(systemFolders, resolved) || isInOneOf(systemFolders, folderPath)) {
    return "Access to system directories is not allowed";
  }
  return /^[a-z]:\/?$/.test(comparablePath(resolved)) ? "Scanning a drive root is not allowed" : null;
}
