import { afterAll, onTestFinished } from "vitest";

/** Tidies up after the test, or after the file's last one when called at the top of the file. (In `beforeAll`: never.) */
export function afterUse(tidyUp: () => void): void {
  try {
    onTestFinished(tidyUp);
  } catch {
    afterAll(tidyUp);
  }
}
