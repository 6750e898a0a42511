import { fileURLToPath } from "node:url";
import type { BrowserWorkspaceMessage } from "../common/desktop-records.ts";
import { builtFolder } from "../server/files/built.ts";
import { type BrowserWorkspace, createBrowserWorkspace } from "./browser/browser-workspace.ts";
import type { DesktopContext } from "./desktop-context.ts";
import { readConfigMain, writeConfigMain } from "./desktop-settings.ts";
import type { MainWindow, TabBrowser, Tray } from "./toolkit/platform.ts";
import { APP_ORIGIN } from "./web-boundary.ts";

interface MainWindowOptions extends Pick<DesktopContext, "platform" | "mt" | "tray"> {
  folders: Pick<DesktopContext["folders"], "data">;
  /** Null where the window has none. */
  tabBrowser?: TabBrowser | null;
  /** Whether an import would break off if the program ended now. */
  isImporting: () => Promise<boolean>;
  origin?: string;
}

const builtPath = (path: string) => fileURLToPath(new URL(path, builtFolder));

/** The one window of the program. `current` is null before `open` and after the window was closed for good. */
export function createMainWindow(options: MainWindowOptions) {
  const { platform, folders, mt, tray, tabBrowser, isImporting, origin = APP_ORIGIN } = options;
  let window: MainWindow | null = null;
  let workspace: BrowserWorkspace | null = null;
  let question = new AbortController();
  return { current: () => window, workspace: () => workspace, open, quit };

  /** Shows the application's page. The channels of the page must have their handlers by now. */
  async function open(): Promise<void> {
    window = await platform.createWindow({
      width: 1440,
      height: 900,
      minWidth: 960,
      minHeight: 600,
      title: mt("windowTitle"),
      icon: builtPath("app/logo.ico"),
      origin,
      pageScript: builtPath("desktop/page/desktop-bridge.js"),
    });
    const { page } = window;
    const publish = (message: BrowserWorkspaceMessage) => page.send("browser-workspace-state", message);
    if (tabBrowser) workspace = createBrowserWorkspace({ window, tabBrowser, publish });
    window.onClose(() => {
      const icon = tray();
      if (icon && readConfigMain(folders.data).closeAction !== "quit") hideInTray(icon);
      else void quit();
      return false; // only quitting closes it
    });
    window.on("closed", () => {
      window = null;
      platform.app.quit(); // it can go without having asked, when the page hangs; no tray could bring it back
    });
    await window.load(`${origin}/`);
  }

  function hideInTray(icon: Tray): void {
    window?.hide();
    if (readConfigMain(folders.data).closeToTrayNoticeShown) return;
    icon.balloon("Plivora", mt("closeToTrayNotice"));
    writeConfigMain(folders.data, { closeToTrayNoticeShown: true });
  }

  /** Asks first when something would be lost. */
  async function quit(): Promise<void> {
    question.abort(); // the last one may lie behind the window, where nobody finds it
    question = new AbortController();
    const { signal } = question;
    const mustStay = await isToStayForWork(signal).catch(() => false); // what can't be asked locks nobody in
    if (!mustStay && !signal.aborted) await end();
  }

  /** The server ends with the program, and the page may have saved something only when it was asked to go. */
  async function end(): Promise<void> {
    await window?.finishSending();
    platform.app.quit();
  }

  async function isToStayForWork(signal: AbortSignal): Promise<boolean> {
    // The server knows nothing yet of files that the page is still sending.
    if (!(await isImporting()) && !(await window?.hasWorkInHand())) return false;
    window?.bringForward(); // from the tray, to show what isn't finished
    const pressed = await platform.dialogs.message(window, {
      type: "warning",
      title: mt("quitUnfinishedTitle"),
      message: mt("quitUnfinishedMessage"),
      buttons: [mt("quitUnfinishedQuit"), mt("quitUnfinishedStay")],
      defaultId: 1,
      cancelId: 1,
      signal,
    });
    return pressed === 1;
  }
}
