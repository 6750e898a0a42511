import { fileURLToPath } from "node:url";
import { builtFolder } from "../server/files/built.ts";
import type { DesktopContext } from "./desktop-context.ts";
import type { Tray } from "./toolkit/platform.ts";

interface TrayActions {
  desktopBrowserAction(revoke?: boolean): void;
  checkForUpdates(): void;
  quit(): void;
}

/** Puts the program's icon into the tray, from where its window can be opened again. Answers whom to ask for it. */
export function createTray(
  { platform, mainWindow, mt }: Pick<DesktopContext, "platform" | "mainWindow" | "mt">,
  { desktopBrowserAction, checkForUpdates, quit }: TrayActions,
): () => Tray | null {
  const openWindow = () => mainWindow()?.bringForward();
  return platform.createTray({
    title: "Plivora",
    icon: fileURLToPath(new URL("app/tray-icon.png", builtFolder)),
    onActivate: openWindow,
    menu: [
      { label: mt("trayOpen"), click: openWindow },
      { label: mt("trayOpenBrowser"), click: () => desktopBrowserAction() },
      { label: mt("trayRevokeBrowser"), click: () => desktopBrowserAction(true) },
      { label: "Check for Updates", click: checkForUpdates },
      "separator",
      { label: mt("trayQuit"), click: quit },
    ],
  });
}
