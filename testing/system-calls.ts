import files from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { afterUse } from "./after-use.ts";

/**
 * Puts other functions in the place of those of a built-in module until the test is over, also for modules that have
 * imported them already.
 */
export function replaceCalls<Module extends object>(
  module: Module,
  calls: { [Name in keyof Module]?: (...given: never[]) => unknown },
): void {
  const names = Object.keys(calls) as (keyof Module)[];
  const former = Object.fromEntries(names.map((name) => [name, module[name]]));
  const put = (functions: object) => {
    Object.assign(module, functions);
    syncBuiltinESMExports();
  };
  put(calls);
  afterUse(() => put(former));
}

/** Lets every disk say that it has so much room left. */
export function pretendFreeSpace(measureBytes: () => number): void {
  replaceCalls(files, { statfs: async () => ({ bavail: measureBytes(), bsize: 1 }) });
}
