import { chmodSync, readFileSync } from "node:fs";
import { join } from "node:path";
import timers from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { replaceCalls } from "../../testing/system-calls.ts";
import { openWithSystem } from "./outside-programs.ts";

afterEach(() => vi.unstubAllEnvs());

/** A system that has these programs only. */
function createSystem(programs: Record<string, string>): string {
  const folder = createTestFolder();
  for (const [name, script] of Object.entries(programs)) {
    chmodSync(putFile(join(folder, name), `#!/bin/sh\n${script}\n`), 0o755);
  }
  vi.stubEnv("PATH", folder);
  vi.stubEnv("XDG_DATA_HOME", folder);
  return folder;
}

test.runIf(process.platform === "linux")("a file that no program opens is told as a failure", async () => {
  createSystem({ "xdg-open": "exit 3" });
  replaceCalls(timers, { setTimeout: () => new Promise(() => {}) }); // on a busy machine it may end later than it is given
  await expect(openWithSystem("/models/lamp.stl")).rejects.toThrow("There is no program to open it");
  await expect(openWithSystem("/models/lamp.3mf")).rejects.toThrow("There is no program to open it");
});

test.runIf(process.platform === "linux")(
  "a slicer opens 3MF files when it is listed for their older name",
  async () => {
    const folder = createSystem({
      "xdg-open": "exit 3",
      "xdg-mime": '[ "$3" = application/vnd.ms-3mfdocument ] && echo slicer.desktop',
      "My slicer": 'echo "$@" > "$XDG_DATA_HOME/opened"',
    });
    putFile(join(folder, "applications/slicer.desktop"), `[Desktop Entry]\nExec="${folder}/My slicer" --one %i %F\n`);
    await openWithSystem("/models/my lamp.3MF");
    const opened = () => readFileSync(join(folder, "opened"), "utf8");
    await vi.waitFor(() => expect(opened()).toBe("--one /models/my lamp.3MF\n"));
  },
);
