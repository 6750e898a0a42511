// The desktop program as its entry starts it, but on a port and in a user folder of its own, and with a release that runs
// every plug-in. What the test sends is run in the window's page.

import { startDesktop } from "../dist/desktop/startup/start-desktop.js";
import { createBrowserPlatform } from "../dist/desktop/toolkit/browser/browser-platform.js";
import { APP_INFO } from "../dist/server/core/app-info.js";

const [port, userData = ""] = process.argv.slice(2);
const platform = createBrowserPlatform({ version: APP_INFO.version, packaged: false, userData });
await platform.app.ready();
await startDesktop({
  platform: { ...platform, createWindow },
  writeToken: "token",
  port: Number(port),
  evaluatePluginDistribution: () => ({ allowed: true, reason: null }),
});
console.log("started");

/** @param {import("../desktop/toolkit/platform.ts").WindowOptions} options */
async function createWindow(options) {
  const window = await platform.createWindow(options);
  const { session } = /** @type {import("../desktop/toolkit/browser/browser-window.ts").BrowserWindow} */ (window);
  process.on("message", async (expression) => {
    await session.send("Runtime.evaluate", { expression: String(expression) });
    process.send?.("done");
  });
  return window;
}
