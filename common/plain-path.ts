const MAX_PATH_LENGTH = 1024;

/** Whether a path below some folder is written in the plainest way: with "/" between its names, and no steps back. */
export function isPlainPath(path: string): boolean {
  return (
    path.length <= MAX_PATH_LENGTH &&
    !/[\\:\0]/.test(path) &&
    path.split("/").every((segment) => !["", ".", ".."].includes(segment))
  );
}
