import type { DesktopContext } from "../desktop/desktop-context.ts";
import { createFileGrants } from "../desktop/file-grants.ts";
import type { LocalApi } from "../desktop/imports/local-api.ts";
import { createMessageBridge } from "../desktop/message-bridge.ts";
import { createMessages } from "../desktop/messages.ts";
import { createRecordedPlatform } from "../desktop/toolkit/recorded/recorded-platform.ts";
import { APP_ORIGIN, createWebBoundary } from "../desktop/web-boundary.ts";
import { createLibraryFolder, createTestFolder } from "./folders.ts";

/** The desktop process with its page, but without a screen. Its server is whatever the test hands in. */
export async function openTestDesktop(localApi: Partial<LocalApi> = {}) {
  const { platform: recorded, ...desk } = createRecordedPlatform();
  const { dataDir, dirs } = createLibraryFolder();
  const temp = createTestFolder();
  const platform = { ...recorded, app: { ...recorded.app, folders: { userData: dataDir, temp } } };
  const size = { width: 1440, height: 900, minWidth: 960, minHeight: 600 };
  const window = await platform.createWindow({ ...size, title: "", icon: "", origin: APP_ORIGIN, pageScript: "" });
  const mt = createMessages("en");
  const folders = { data: dataDir, ...dirs, temp };
  const shared = { ...platform, mainWindow: () => window, folders, mt };
  const { isTrustedAppRenderer } = createWebBoundary({ ...shared, writeToken: "" });
  const context: DesktopContext = {
    ...(localApi as LocalApi),
    platform,
    folders,
    mainWindow: shared.mainWindow,
    tray: () => null,
    isTrustedAppRenderer,
    mt,
    messages: createMessageBridge({ ...shared, isTrustedAppRenderer, ipcDenied: mt("ipcDenied") }),
    grants: createFileGrants({ ...shared, isTrustedAppRenderer }),
  };
  return { ...desk, context, folders, temp };
}
