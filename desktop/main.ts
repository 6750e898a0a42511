import { randomBytes } from "node:crypto";
import { APP_INFO } from "../server/core/app-info.ts";
import { outliveTerminal } from "../server/core/closed-terminal.ts";
import { userDataFolder } from "../server/core/user-data-folder.ts";
import { startDesktop } from "./startup/start-desktop.ts";
import { createBrowserPlatform } from "./toolkit/browser/browser-platform.ts";

outliveTerminal();
const userData = userDataFolder();
const platform = createBrowserPlatform({ version: APP_INFO.version, packaged: false, userData });

if (await canShowWindow()) {
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => platform.app.quit());
  const writeToken = process.env.PLIVORA_LOCAL_TOKEN || randomBytes(24).toString("hex");
  await startDesktop({ platform, writeToken });
} else {
  await import("../server/main.ts");
}

/** Found out first: a server that belongs to a window refuses every browser. */
async function canShowWindow(): Promise<boolean> {
  try {
    await platform.app.ready();
    return true;
  } catch (error) {
    console.log(`No window can be shown, so the server runs alone. ${(error as Error).message}`);
    return false;
  }
}
