import { EventEmitter } from "node:events";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openWithSystem, showInFileManager } from "../../../server/core/outside-programs.ts";
import type { DesktopApp, DesktopPlatform } from "../platform.ts";
import { type BrowserProcess, onPageGone, startBrowser, startIfProfileIsFree } from "./browser-process.ts";
import { openBrowserWindow } from "./browser-window.ts";
import { createSystemDialogs } from "./dialogs/system-dialogs.ts";
import { openKeyringEncryption } from "./encryption/keyring-encryption.ts";
import { findBrowser, folderForBrowser } from "./find-browser.ts";
import { takeInstanceLock } from "./instance-lock.ts";
import { createPageChannels } from "./page-channels.ts";
import { createTabBrowser } from "./tabs/tab-browser.ts";
import { connectToScreen } from "./tabs/x-screen.ts";
import { showTrayIcon } from "./tray/tray-icon.ts";
import { createWebSession } from "./web-session.ts";

/** The program's window shows what is on this computer, so its browser can reach nobody else. */
const OWN_WINDOW_OPTIONS = [
  "--no-proxy-server",
  "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1",
  "--enable-unsafe-swiftshader", // draws the models where no graphics card does; unsafe for pages that aren't ours
];

interface BrowserPlatformOptions {
  version: string;
  packaged: boolean;
  /** The user's own folder for this program; where the browser can, it keeps its profile in there. */
  userData: string;
  /** Ends the process. */
  exit?: () => void;
}

/** A desktop without a toolkit: a browser of the Chromium family that is installed anyway shows the window. */
export function createBrowserPlatform(options: BrowserPlatformOptions): DesktopPlatform {
  const { version, packaged, userData, exit = process.exit } = options;
  const browserData = folderForBrowser(userData);
  const profile = join(browserData, "browser");
  const events = new EventEmitter();
  const locks = new AbortController();
  const channels = createPageChannels();
  const { session, rules } = createWebSession();
  const { dialogs, chooseFromMenu } = createSystemDialogs();
  const screen = connectToScreen();
  const pageGone = (reason: string) => events.emit("page-gone", reason);
  const tabs = screen.then(
    (found) => found && createTabBrowser({ screen: found, browserData, rules, onPageGone: pageGone }),
  );
  let trayIcon: ReturnType<typeof showTrayIcon> | undefined;
  let browser: Promise<BrowserProcess> | undefined;
  let isQuitting = false;
  let endAtOnce = () => {};
  const isToEnd = new Promise<void>((resolve) => {
    endAtOnce = resolve;
  });

  const app: DesktopApp = {
    version,
    packaged,
    locale: Intl.DateTimeFormat().resolvedOptions().locale,
    folders: { userData, temp: tmpdir() },
    ready: async () => {
      // When another launch uses the profile, that one has a window, so there could be one here too.
      const started = await startIfProfileIsFree(findBrowser(), profile, await windowOptions());
      if (started) browser = Promise.resolve(watched(started));
    },
    lock: (folder, data) =>
      takeInstanceLock(folder, data, (received) => events.emit("second-instance", received), locks.signal),
    quit: (lastWords) => void quit(lastWords),
    on: (event: string, callback: (data: unknown) => void) => {
      events.on(event, callback);
      return () => events.off(event, callback);
    },
  };
  return {
    app,
    session,
    bridge: channels,
    dialogs,
    shell: { openPath: openWithSystem, openAddress: openWithSystem, reveal: showInFileManager },
    startDrag: null,
    extensions: null,
    openEncryption: openKeyringEncryption,
    openTabBrowser: () => tabs,
    createWindow: async (window) =>
      openBrowserWindow(await runningBrowser(), window, { rules, channels, screen: await screen }),
    createTray: (tray) => {
      // Only on an X server can the window be hidden, and without that nobody needs the icon.
      screen.then((found) => {
        if (found && !isQuitting) trayIcon = showTrayIcon(tray);
      });
      return () => trayIcon?.current() ?? null;
    },
    updates: null,
    popupMenu: (_owner, items) => chooseFromMenu(items).catch((error) => console.error(error.message)),
  };

  function runningBrowser(): Promise<BrowserProcess> {
    browser ??= windowOptions()
      .then((options) => startBrowser(findBrowser(), profile, options))
      .then(watched);
    return browser;
  }

  function watched(started: BrowserProcess): BrowserProcess {
    onPageGone(started.devTools, pageGone);
    return started;
  }

  /** On a Wayland desktop the windows are on the X server only when that is asked for, and tabs can lie nowhere else. */
  async function windowOptions(): Promise<string[]> {
    return (await screen) ? [...OWN_WINDOW_OPTIONS, "--ozone-platform=x11"] : OWN_WINDOW_OPTIONS;
  }

  async function quit(lastWords?: () => Promise<void>): Promise<void> {
    if (isQuitting) return endAtOnce();
    isQuitting = true;
    try {
      events.emit("before-quit");
    } catch {
      console.error("[Quit] CLEANUP_FAILED"); // nothing keeps the program from ending
    }
    trayIcon?.remove();
    const running = await browser?.catch(() => undefined);
    await Promise.all([running?.stop(), (await tabs)?.stop()]);
    (await screen)?.close();
    if (lastWords) {
      locks.abort();
      await Promise.race([lastWords(), isToEnd]).catch(() => {}); // there is nobody left to tell
    }
    exit();
  }
}
