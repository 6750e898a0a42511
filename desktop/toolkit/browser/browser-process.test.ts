import { spawnSync } from "node:child_process";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createTestFolder } from "../../../testing/folders.ts";
import { killAtRandomMoments } from "../../../testing/kill-harness.ts";
import { openTestScreen } from "../../../testing/screen.ts";

let closeScreen: () => Promise<void>;
beforeAll(async () => {
  closeScreen = await openTestScreen();
});
afterAll(() => closeScreen());

const OPEN_WINDOW = `
  import { writeFileSync } from "node:fs";
  import { createBrowserPlatform } from "./dist/desktop/toolkit/browser/browser-platform.js";
  const userData = process.argv[1];
  const pageScript = userData + "/script.js";
  writeFileSync(pageScript, "");
  console.log("starts");
  const platform = createBrowserPlatform({ version: "1.0.0", packaged: false, userData });
  const size = { width: 1200, height: 800, minWidth: 960, minHeight: 600 };
  await platform.createWindow({ ...size, title: "Test", icon: "", origin: "http://127.0.0.1:1", pageScript });
  setInterval(() => {}, 1000);
`;

test.runIf(process.platform === "linux")(
  "no browser outlives the program, whenever that is killed",
  async () => {
    const userData = createTestFolder();
    await killAtRandomMoments({
      script: OPEN_WINDOW,
      args: [userData],
      longestMs: 1500,
      check: async ({ wasKilled }) => {
        expect(wasKilled).toBe(true);
        await vi.waitFor(() => expect(countProcesses(userData)).toBe(0), 10_000);
      },
    });
  },
  60_000,
);

/** Those whose command line names the folder. */
function countProcesses(folder: string): number {
  return spawnSync("ps", ["-eo", "args"]).stdout.toString().split(folder).length - 1;
}
