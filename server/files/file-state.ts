import { type Stats, statSync } from "node:fs";
import { stat } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";

/** Is different after every change of a file: a tool may set back the time of its content, but not that of the change. */
export type FileState = Pick<Stats, "size" | "mtimeMs" | "ctimeMs">;

/** Null when there is no such file. */
export function readFileState(path: string): FileState | null {
  try {
    return stateOf(statSync(path));
  } catch {
    return null;
  }
}

/** Whether a file isn't any more what it was. One that is gone counts as unchanged. */
export async function hasFileChanged(path: string, state: FileState | null): Promise<boolean> {
  const now = await stat(path).then(stateOf, () => null);
  return now !== null && !isDeepStrictEqual(now, state);
}

/** The first of the files to which somebody has written since. One that is gone counts as unchanged. */
export async function findWritten(
  paths: readonly string[],
  states: readonly (FileState | null)[],
): Promise<string | undefined> {
  const latest = await readFileStates(paths);
  return paths.find((_, index) => {
    const [before, now] = [states[index], latest[index]];
    return before && now && (before.size !== now.size || before.mtimeMs !== now.mtimeMs);
  });
}

/**
 * One after the other: the system has few threads for work with files, which all of the program shares. A long list on a slow
 * disk would take them all.
 */
export async function readFileStates(paths: readonly string[]): Promise<(FileState | null)[]> {
  const states: (FileState | null)[] = [];
  for (const path of paths) states.push(await stat(path).then(stateOf, () => null));
  return states;
}

function stateOf({ size, mtimeMs, ctimeMs }: Stats): FileState {
  return { size, mtimeMs, ctimeMs };
}
