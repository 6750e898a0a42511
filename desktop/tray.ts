/*
 * Builds the tray icon's menu and connects each entry to the window, the browser or the program.
 * The diagnostics submenu starts, stops and shows a recording through the workspace, and tells the
 * outcome in a message box. Window and workspace are asked for at each click, since either may be
 * missing or another one by then.
 */
import { fileURLToPath } from "node:url";
import { builtFolder } from "../server/files/built.ts";
import type { BrowserWorkspace } from "./browser/browser-workspace.ts";
import { formatBrowserDownloadDiagnostics } from "./browser/download-diagnostics-text.ts";
import type { DesktopContext } from "./desktop-context.ts";
import type { Tray, TrayMenuItem } from "./toolkit/platform.ts";

type Context = Pick<DesktopContext, "platform" | "mainWindow" | "mt">;

interface TrayActions {
  /** Null while no web page can be open. */
  workspace(): BrowserWorkspace | null;
  desktopBrowserAction(revoke?: boolean): void;
  checkForUpdates(): void;
  quit(): void;
}

/** Puts the program's icon into the tray, from where its window can be opened again. Answers whom to ask for it. */
export function createTray(
  context: Context,
  { workspace, desktopBrowserAction, checkForUpdates, quit }: TrayActions,
): () => Tray | null {
  const { platform, mainWindow, mt } = context;
  // Does nothing while there is no window.
  const openWindow = () => mainWindow()?.bringForward();
  return platform.createTray({
    title: "Plivora",
    icon: fileURLToPath(new URL("app/tray-icon.png", builtFolder)),
    onActivate: openWindow,
    menu: [
      { label: mt("trayOpen"), click: openWindow },
      { label: mt("trayOpenBrowser"), click: () => desktopBrowserAction() },
      { label: mt("trayRevokeBrowser"), click: () => desktopBrowserAction(true) },
      downloadDiagnosticsMenu(context, workspace),
      { label: "Check for Updates", click: checkForUpdates },
      "separator",
      { label: mt("trayQuit"), click: quit },
    ],
  });
}

/**
 * Takes the function and not its result, because the menu is built once but the workspace may come
 * and go afterwards.
 */
function downloadDiagnosticsMenu(
  { platform, mainWindow, mt }: Context,
  workspace: TrayActions["workspace"],
): TrayMenuItem {
  return {
    label: mt("downloadDiagnostics"),
    submenu: [
      { label: mt("downloadDiagnosticsStart"), click: start },
      { label: mt("downloadDiagnosticsStop"), click: () => workspace()?.stopDownloadDiagnostics() },
      { label: mt("downloadDiagnosticsView"), click: view },
    ],
  };

  function start(): void {
    // Without a workspace this is undefined, which counts like a refusal: both give the text that
    // recording is unavailable.
    const hasStarted = workspace()?.startDownloadDiagnostics();
    const message = hasStarted ? "downloadDiagnosticsStarted" : "downloadDiagnosticsUnavailable";
    show(mt(message), mt("downloadDiagnosticsNotice"));
  }

  function view(): void {
    // A missing workspace leaves no snapshot, so the unavailable text takes the place of the
    // results. Here the notice is the message and the outcome the detail, the reverse of start.
    const snapshot = workspace()?.downloadDiagnosticsSnapshot();
    const results = snapshot ? formatBrowserDownloadDiagnostics(snapshot) : mt("downloadDiagnosticsUnavailable");
    show(mt("downloadDiagnosticsNotice"), results);
  }

  function show(message: string, detail: string): void {
    // With a single button, pressing it and dismissing the box both answer 0, so the answer can be
    // ignored. Nobody awaits the box either, hence the catch: a rejection is logged and doesn't go
    // unhandled.
    const box = { title: mt("downloadDiagnostics"), message, detail, buttons: ["OK"], defaultId: 0, cancelId: 0 };
    platform.dialogs
      .message(mainWindow(), { type: "info", ...box })
      .catch((error: Error) => console.error(`[Tray] ${error.message}`));
  }
}
