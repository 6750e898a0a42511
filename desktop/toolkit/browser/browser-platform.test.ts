import { afterAll, beforeAll } from "vitest";
import { createTestFolder } from "../../../testing/folders.ts";
import { openTestKeyring } from "../../../testing/keyring.ts";
import { openTestScreen } from "../../../testing/screen.ts";
import { describePlatform } from "../contract/platform-contract.ts";
import type { MainWindow } from "../platform.ts";
import { createBrowserPlatform } from "./browser-platform.ts";
import type { BrowserWindow } from "./browser-window.ts";
import { tell } from "./devtools.ts";

const keyring = createTestFolder();
let closeScreen: () => Promise<void>;
let closeKeyring: () => Promise<void>;
beforeAll(async () => {
  closeScreen = await openTestScreen();
  closeKeyring = await openTestKeyring(keyring);
});
afterAll(async () => {
  await closeKeyring();
  await closeScreen();
});

const sessionOf = (window: MainWindow) => (window as BrowserWindow).session;

describePlatform("the platform on an installed browser", async (userData) => {
  let exit = () => {};
  const ended = new Promise<void>((resolve) => {
    exit = resolve;
  });
  const platform = createBrowserPlatform({ version: "1.0.0", packaged: false, userData, exit });
  return {
    platform,
    closeWindow: (window) => tell(sessionOf(window), "Page.close"),
    reload: (window) => tell(sessionOf(window), "Page.reload"),
    dropFile: async (window, path) => {
      const data = { items: [], files: [path], dragOperationsMask: 1 };
      for (const type of ["dragEnter", "dragOver", "drop"] as const) {
        await sessionOf(window).send("Input.dispatchDragEvent", { type, x: 600, y: 300, data });
      }
    },
    stop: () => {
      platform.app.quit();
      return ended;
    },
  };
});
