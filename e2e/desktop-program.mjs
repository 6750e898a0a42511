// The desktop program as its entry starts it, but on a port and in a user folder of its own, and with a release that runs
// every plug-in of the user, and with RUN_BUILT_IN_PLUGINS those that come with the program, too; RUN_AS_SHIPPED leaves it
// to the real release. What the test sends is run in the window's page, and its outcome comes back; "mint" gets a ticket
// with which a browser can be paired, "fail" makes a mistake that nobody catches, and "crash" ends the page's process.

import { startDesktop } from "../dist/desktop/startup/start-desktop.js";
import { createBrowserPlatform } from "../dist/desktop/toolkit/browser/browser-platform.js";
import { APP_INFO } from "../dist/server/core/app-info.js";

const [port, userData = ""] = process.argv.slice(2);
const writeToken = "token";
const platform = createBrowserPlatform({ version: APP_INFO.version, packaged: false, userData });
await platform.app.ready();
await startDesktop({
  platform: { ...platform, createWindow },
  writeToken,
  port: Number(port),
  evaluatePluginDistribution: process.env.RUN_AS_SHIPPED ? undefined : evaluateForTest,
});
console.log("started");

/** @type {import("../server/plugins/plugin-distribution-policy.ts").EvaluatePluginDistribution} */
function evaluateForTest(plugin) {
  return plugin?.source === "builtin" && !process.env.RUN_BUILT_IN_PLUGINS
    ? { allowed: false, reason: "PLUGIN_NOT_AVAILABLE_IN_RELEASE" }
    : { allowed: true, reason: null };
}

/** @param {import("../desktop/toolkit/platform.ts").WindowOptions} options */
async function createWindow(options) {
  const window = await platform.createWindow(options);
  const { session } = /** @type {import("../desktop/toolkit/browser/browser-window.ts").BrowserWindow} */ (window);
  const run = (/** @type {string} */ expression) =>
    session
      .send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true })
      .catch((error) => ({ exceptionDetails: String(error) })); // the page has been left meanwhile
  process.on("message", async (message) => {
    if (message === "fail") void Promise.reject(new Error("a mistake in /home/ada"));
    if (message === "crash") void session.send("Page.crash").catch(() => {});
    if (message === "fail" || message === "crash") return;
    const ticket = () => globalThis.__qvDesktopBrowserSessions?.mintTicket(writeToken);
    process.send?.(message === "mint" ? ticket() : await run(String(message)));
  });
  return window;
}
