import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/**
 * Gives a test run a temporary folder of its own, which goes with it: a test that fails or a program that is killed
 * tidies nothing up, and a browser may go on writing for a moment.
 */
export default function useOwnTemporaryFolder(): () => void {
  const folder = mkdtempSync(join(realpathSync(tmpdir()), "plivora-"));
  Object.assign(process.env, { TMPDIR: folder, TMP: folder, TEMP: folder });
  return () => {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
    } catch (error) {
      console.warn(`The tests' temporary folder stays: ${(error as Error).message}`); // which makes no test wrong
    }
  };
}
