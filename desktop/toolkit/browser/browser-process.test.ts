import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { setEnvironment } from "../../../testing/environment.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { killAtRandomMoments } from "../../../testing/kill-harness.ts";
import { openTestScreen } from "../../../testing/screen.ts";
import { startBrowser } from "./browser-process.ts";
import { findBrowser } from "./find-browser.ts";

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

test.runIf(process.platform === "linux")("no browser outlives the program, whenever that is killed", async () => {
  const userData = createTestFolder();
  await killAtRandomMoments({
    script: OPEN_WINDOW,
    args: [userData],
    longestMs: 1500,
    check: async ({ wasKilled }) => {
      expect(wasKilled).toBe(true);
      await vi.waitFor(() => expect(countProcesses(userData)).toBe(0));
    },
  });
});

test.runIf(process.platform === "linux")(
  "a page gets a file with any name, also where no locale is set up for that",
  async () => {
    const restoreEnvironment = setEnvironment({ LC_ALL: "POSIX" });
    const { devTools, stop } = await startBrowser(findBrowser(), createTestFolder(), []).finally(restoreEnvironment);
    const { targetId } = await devTools.browser.send("Target.createTarget", {
      url: "data:text/html,<input type=file>",
    });
    const { sessionId } = await devTools.browser.send("Target.attachToTarget", { targetId, flatten: true });
    const page = devTools.session(sessionId);
    const run = async (expression: string) => (await page.send("Runtime.evaluate", { expression })).result;
    const findField = () => run("document.querySelector('input')");
    await vi.waitFor(async () => expect(await findField()).toHaveProperty("objectId"));
    const { objectId } = await findField();
    const files = [putFile(join(createTestFolder(), "Größe.stl"), "solid")];
    await page.send("DOM.setFileInputFiles", { objectId, files });
    const { value } = await run("document.querySelector('input').files[0].name");
    await stop();
    expect(value).toBe("Größe.stl");
  },
);

/** Those whose command line names the folder. */
function countProcesses(folder: string): number {
  return spawnSync("ps", ["-eo", "args"]).stdout.toString().split(folder).length - 1;
}
