import files from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { afterUse } from "./after-use.ts";

/** Lets every disk say that it has so much room left, until the test is over. */
export function pretendFreeSpace(measureBytes: () => number): void {
  const { statfs } = files;
  replaceStatfs(async () => ({ bavail: measureBytes(), bsize: 1 }));
  afterUse(() => replaceStatfs(statfs));
}

/** Modules that have imported it already get the new one, too. */
function replaceStatfs(statfs: unknown): void {
  Object.assign(files, { statfs });
  syncBuiltinESMExports();
}
