import { chmodSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { openWithSystem } from "./outside-programs.ts";

test.runIf(process.platform === "linux")("a file that no program opens is told as a failure", async () => {
  const folder = createTestFolder();
  vi.stubEnv("PATH", folder);
  try {
    const opener = putFile(join(folder, "xdg-open"), "#!/bin/sh\nexit 3\n");
    chmodSync(opener, 0o755);
    await expect(openWithSystem("/models/lamp.stl")).rejects.toThrow("There is no program to open it");
  } finally {
    vi.unstubAllEnvs();
  }
});
