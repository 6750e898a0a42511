import { relative, resolve } from "node:path";

/** The form in which paths count as the same whatever their letter case and slashes. */
export function comparablePath(path: string): string {
  return withForwardSlashes(path).toLowerCase();
}

/** Whether a path is one of the folders or lies below one, by its text alone. Empty folders don't count. */
export function isInOneOf(folders: readonly string[], path: string): boolean {
  const comparable = comparablePath(path);
  return folders
    .filter((folder) => folder !== "")
    .map(comparablePath)
    .some((folder) => comparable === folder || comparable.startsWith(`${folder}/`));
}

/** Where a file lies below a folder, written the same on every platform. */
export function portableRelativePath(folder: string, path: string): string {
  return withForwardSlashes(relative(resolve(folder), path));
}

export function withForwardSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}
