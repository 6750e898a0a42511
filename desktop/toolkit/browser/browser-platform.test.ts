import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { afterAll, beforeAll, vi } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { openTestKeyring } from "../../../testing/keyring.ts";
import { openTestScreen } from "../../../testing/screen.ts";
import { describePlatform } from "../contract/platform-contract.ts";
import { describeTabs } from "../contract/tab-contract.ts";
import type { MainWindow } from "../platform.ts";
import { createBrowserPlatform } from "./browser-platform.ts";
import type { BrowserWindow } from "./browser-window.ts";
import { tell } from "./devtools.ts";

const keyring = createTestFolder();
const downloadsFolder = createTestFolder();
const settings = createTestFolder();
putFile(join(settings, "user-dirs.dirs"), `XDG_DOWNLOAD_DIR="${downloadsFolder}"\n`);
let closeScreen: () => Promise<void>;
let closeKeyring: () => Promise<void>;
beforeAll(async () => {
  vi.stubEnv("XDG_CONFIG_HOME", settings);
  closeScreen = await openTestScreen();
  closeKeyring = await openTestKeyring(keyring);
});
afterAll(async () => {
  await closeKeyring();
  await closeScreen();
  vi.unstubAllEnvs();
});

const sessionOf = (window: MainWindow) => (window as BrowserWindow).session;

/** Answers how to stop it, too. */
function startPlatform(userData: string) {
  let exit = () => {};
  const ended = new Promise<void>((resolve) => {
    exit = resolve;
  });
  const platform = createBrowserPlatform({ version: "1.0.0", packaged: false, userData, exit });
  const stop = () => {
    platform.app.quit();
    return ended;
  };
  return { platform, stop };
}

describePlatform("the platform on an installed browser", async (userData) => ({
  ...startPlatform(userData),
  closeWindow: (window) => tell(sessionOf(window), "Page.close"),
  reload: (window) => tell(sessionOf(window), "Page.reload"),
  dropFile: async (window, path) => {
    const data = { items: [], files: [path], dragOperationsMask: 1 };
    for (const type of ["dragEnter", "dragOver", "drop"] as const) {
      await sessionOf(window).send("Input.dispatchDragEvent", { type, x: 600, y: 300, data });
    }
  },
}));

const useHands = (...actions: string[]) => void spawnSync("xdotool", actions);

describeTabs("tabs on an installed browser", async (userData) => ({
  ...startPlatform(userData),
  downloadsFolder,
  click: async (window, x, y) => {
    const id = await (window as BrowserWindow).screenWindow;
    useHands("mousemove", "--window", String(id), String(x), String(y), "click", "1");
  },
  pressKeys: (keys) => useHands("key", keys),
}));
