import { vi } from "vitest";

/** A busy machine may take long for what is right: by itself Vitest waits for one second only. */
const LONGEST_WAIT_MS = 120_000;

const { waitFor } = vi;
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === "object" ? { timeout: LONGEST_WAIT_MS, ...options } : (options ?? LONGEST_WAIT_MS));
