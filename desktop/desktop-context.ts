import type { DesktopFolders, FileGrants } from "./file-grants.ts";
import type { LocalApi } from "./imports/local-api.ts";
import type { MessageBridge } from "./message-bridge.ts";
import type { DesktopPlatform, MainWindow, Sender, Tray } from "./toolkit/platform.ts";

/**
 * What the parts of the desktop process share; one of each lives as long as the process. A set-up names what it uses:
 * `setupSlicerIPC({ messages, grants }: Pick<DesktopContext, "messages" | "grants">)`.
 */
export interface DesktopContext extends LocalApi {
  platform: DesktopPlatform;
  messages: MessageBridge;
  grants: FileGrants;
  folders: DesktopFolders;
  /** Null before it is created and after it was closed for good. */
  mainWindow: () => MainWindow | null;
  /** Null while there is none: then the program ends with its window. */
  tray: () => Tray | null;
  /** Whether a message comes from the application's own page. To be asked again after each wait. */
  isTrustedAppRenderer: (from: Sender) => boolean;
  /** A text of the desktop process, in the system's language. */
  mt: (key: string) => string;
}
