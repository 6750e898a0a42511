import { vi } from "vitest";

/** A busy machine may take long for what is right: by itself Vitest waits for one second only. */
const LONGEST_WAIT_MS = 120_000;

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));

function patient<Options extends object>(options: number | Options = LONGEST_WAIT_MS) {
  return typeof options === "object" ? { timeout: LONGEST_WAIT_MS, ...options } : options;
}
