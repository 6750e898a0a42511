import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { beginSession, waitForIdentity } from "../../server/access/runtime-identity.ts";
import { openManagedFolders } from "../../server/core/managed-folders.ts";
import { builtFolder } from "../../server/files/built.ts";
import type { PluginReleaseOptions, startServer } from "../../server/server.ts";
import { setupBrowserDownloads } from "../browser/browser-downloads.ts";
import { hideTabsUnderDialogs } from "../browser/native-dialogs.ts";
import { createBrowserAccess } from "../browser-access.ts";
import { installCrashHooks } from "../crash-hooks.ts";
import type { DesktopContext } from "../desktop-context.ts";
import { readConfigMain } from "../desktop-settings.ts";
import { setupExportIPC } from "../exports/export-channels.ts";
import { undoUnfinishedExports } from "../exports/unfinished-exports.ts";
import { setupExtensionIPC } from "../extensions.ts";
import { createFileGrants, type DesktopFolders } from "../file-grants.ts";
import { setupFolderPickers } from "../folder-pickers.ts";
import { setupAssetFileUpload } from "../imports/asset-file-upload.ts";
import { createLocalApi } from "../imports/local-api.ts";
import { setupLocalFileImportIPC } from "../imports/local-file-import.ts";
import { setupProductPackImportIPC } from "../imports/product-pack-import.ts";
import { removeLeftoverStaging } from "../imports/staging-folder.ts";
import { setupWatchFolderIPC } from "../imports/watch-folders.ts";
import { setupLegalIPC } from "../legal-documents.ts";
import { createMainWindow } from "../main-window.ts";
import { createMessageBridge } from "../message-bridge.ts";
import { createMessages } from "../messages.ts";
import { createPluginConfirmation } from "../plugin-confirmation.ts";
import { setupPluginIPC } from "../plugin-tools.ts";
import { setupFileDrags } from "../slicers/file-drags.ts";
import { setupFileMenu } from "../slicers/file-menu.ts";
import { setupSlicerIPC } from "../slicers/slicers.ts";
import type { DesktopApp, DesktopPlatform, MessageHandler, TabBrowser, Tray } from "../toolkit/platform.ts";
import { createTray } from "../tray.ts";
import { setupUpdaterIPC } from "../updates/updater.ts";
import { createWebBoundary } from "../web-boundary.ts";
import { admitDesktop } from "./admission.ts";
import { reportStartupFailure } from "./failure-report.ts";
import { assertPortFree } from "./port-probe.ts";
import { createReentry } from "./reentry.ts";
import type { StartupStage } from "./startup-diagnostic.ts";

interface DesktopLaunch extends PluginReleaseOptions {
  platform: DesktopPlatform;
  /** What writers on this computer must show to the server. */
  writeToken: string;
  port?: number;
}

/** What the page may ask of the desktop process, in the order in which it is set up. */
const SETUPS: readonly ((context: DesktopContext) => void)[] = [
  setupSlicerIPC,
  setupFileMenu,
  setupFileDrags,
  setupLegalIPC,
  setupFolderPickers,
  setupExtensionIPC,
  setupLocalFileImportIPC,
  setupProductPackImportIPC,
  setupAssetFileUpload,
  setupExportIPC,
  setupPluginIPC,
];

/**
 * Brings the program up, from the check of its own files to its window. A start that fails says why and ends the program;
 * one that isn't needed, since the same program runs already, ends without a word.
 */
export async function startDesktop({
  platform: toolkit,
  writeToken,
  port = 3456,
  ...pluginRelease
}: DesktopLaunch): Promise<void> {
  const { app } = toolkit;
  const platform = hideTabsUnderDialogs(toolkit, () => mainWindow?.workspace() ?? null);
  const mt = createMessages(app.locale);
  const data = dataFolder(app);
  installCrashHooks(platform, data);
  const encryption = platform.openEncryption(); // found while the first stages run
  let stage: StartupStage = "APP_READY";
  let tray: () => Tray | null = () => null;
  let mainWindow: ReturnType<typeof createMainWindow> | undefined;
  let server: Awaited<ReturnType<typeof startServer>> | undefined;
  app.on("before-quit", () => void server?.stop());
  try {
    await runStages();
  } catch (error) {
    process.exitCode = 1;
    // Whoever has mended the cause may start again before the dialog is closed.
    app.quit(() => reportStartupFailure(error, stage, { platform, data, mt }));
  }

  async function runStages(): Promise<void> {
    stage = "ADMISSION";
    const reentry = createReentry(app);
    const application = fileURLToPath(builtFolder);
    const build = await admitDesktop({
      application,
      packaged: app.packaged,
      version: app.version,
      env: process.env,
      port,
      acquireLock: (build) => reentry.acquireLock(build, { profile: app.folders.userData, data, application }),
    });
    if (!build) return app.quit();

    stage = "DATA_DIRECTORY";
    const managedFolders = openManagedFolders(readConfigMain(data), data);

    stage = "IPC_SETUP";
    const folders = { data, ...managedFolders, temp: app.folders.temp };
    const { window, startWatching, updater, desktopBrowserAction, context } = setUpMainWindow(
      folders,
      await platform.openTabBrowser(),
    );
    mainWindow = window;

    stage = "SERVER_IMPORT";
    await assertPortFree(port);
    removeLeftoverStaging(folders);
    beginSession(build);
    // Loaded only now: until the build was checked, any of its files could be a broken one.
    const { startServer } = await import("../../server/server.ts");
    const isTestDb = process.env.PLIVORA_TEST_DB === "1";
    server = await startServer({
      port,
      dataDir: data,
      isTestDb,
      writeToken,
      encryption: await encryption,
      ...pluginRelease,
    });

    undoUnfinishedExports(data); // the data folder is ours by now

    stage = "SERVER_IDENTITY";
    await waitForIdentity(15_000, port);

    stage = "WATCH_FOLDERS";
    startWatching();

    stage = "WINDOW";
    await window.open();
    // Not sooner: a failed start gives the port away before it ends, and the staging may then be another launch's.
    process.on("exit", () => {
      removeLeftoverStaging(folders);
      undoUnfinishedExports(data);
    });
    reentry.honour(window.current);

    stage = "TRAY";
    const checkForUpdates = () => void updater.checkForAppUpdates({ manual: true });
    const { workspace, quit } = window;
    tray = createTray(context, { workspace, desktopBrowserAction, checkForUpdates, quit });

    stage = "UPDATER";
    updater.setupAutoUpdater();
  }

  function setUpMainWindow(folders: DesktopFolders, tabBrowser: TabBrowser | null) {
    const origin = `http://127.0.0.1:${port}`;
    const window = createMainWindow({
      platform,
      folders,
      mt,
      tray: () => tray(),
      tabBrowser,
      isImporting: async () => server?.isImporting() ?? false,
      origin,
    });
    const shared = { ...platform, mainWindow: window.current, folders, mt, writeToken, origin };
    const { isTrustedAppRenderer } = createWebBoundary(shared);
    const messages = createMessageBridge({ ...shared, isTrustedAppRenderer, ipcDenied: mt("ipcDenied") });
    const grants = createFileGrants({ ...shared, isTrustedAppRenderer });
    const context = {
      ...createLocalApi({ port, writeToken }),
      platform,
      messages,
      grants,
      folders,
      mainWindow: window.current,
      tray: () => tray(),
      isTrustedAppRenderer,
      mt,
    };
    for (const setUp of SETUPS) setUp(context);
    globalThis.__qvGetMainWindow = window.current;
    if (tabBrowser) {
      const answer: MessageHandler = (_from, operation, payload) => window.workspace()?.command(operation, payload);
      messages.onRequest("browser-workspace", answer);
      setupBrowserDownloads(context, tabBrowser);
    }
    globalThis.__qvConfirmPluginRuntime = createPluginConfirmation(context);
    return {
      window,
      context,
      startWatching: setupWatchFolderIPC(context),
      updater: setupUpdaterIPC(context),
      desktopBrowserAction: createBrowserAccess({
        ...context,
        browserSessions: () => globalThis.__qvDesktopBrowserSessions,
        writeToken,
        origin,
      }),
    };
  }
}

/** Never the folder of a build in its sources: the next build clears it. */
function dataFolder({ packaged, folders }: DesktopApp): string {
  const { PLIVORA_DATA_DIR, PORTABLE_EXECUTABLE_DIR } = process.env;
  return resolve(PLIVORA_DATA_DIR || (packaged && PORTABLE_EXECUTABLE_DIR) || folders.userData);
}
