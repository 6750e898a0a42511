import { relative, resolve } from "node:path";

/** The form in which paths count as the same whatever their letter case and slashes. */
export function comparablePath(path: string): string {
  return withForwardSlashes(path).toLowerCase();
}

/** Where a file lies below a folder, written the same on every platform. */
export function portableRelativePath(folder: string, path: string): string {
  return withForwardSlashes(relative(resolve(folder), path));
}

export function withForwardSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}
