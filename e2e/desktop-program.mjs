// The desktop program as its entry starts it, but on a port and in a user folder of its own.

import { startDesktop } from "../dist/desktop/startup/start-desktop.js";
import { createBrowserPlatform } from "../dist/desktop/toolkit/browser/browser-platform.js";
import { APP_INFO } from "../dist/server/core/app-info.js";

const [port, userData = ""] = process.argv.slice(2);
const platform = createBrowserPlatform({ version: APP_INFO.version, packaged: false, userData });
await platform.app.ready();
await startDesktop({ platform, writeToken: "token", port: Number(port) });
console.log("started");
