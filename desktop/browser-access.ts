import type { DesktopBrowserSessions } from "../server/access/desktop-read-auth.ts";
import type { DesktopContext } from "./desktop-context.ts";

interface BrowserAccessOptions extends Pick<DesktopContext, "platform" | "mainWindow" | "isTrustedAppRenderer"> {
  /** Missing while there is no server. */
  browserSessions: () => DesktopBrowserSessions | undefined;
  writeToken: string;
  origin: string;
}

const TICKET = /^[0-9a-f]{64}$/;

/**
 * Answers `desktopBrowserAction`: it opens the library in the user's own browser or, with `revoke`, ends the access of all
 * that were let in. False when nothing came of it, as while the window shows something else than the library.
 */
export function createBrowserAccess(options: BrowserAccessOptions): (revoke?: boolean) => boolean {
  const { platform, mainWindow, isTrustedAppRenderer, browserSessions, writeToken, origin } = options;
  return (revoke = false) => {
    const page = mainWindow()?.page;
    const sessions = browserSessions();
    if (!page || !sessions || !isTrustedAppRenderer({ page, frame: page.mainFrame })) return false;
    if (revoke) return sessions.revokeAll(writeToken) === true;
    const ticket = sessions.mintTicket(writeToken);
    if (!ticket || !TICKET.test(ticket)) return false;
    platform.shell.openAddress(`${origin}/#plivora-session=${ticket}`).catch(() => {}); // without a browser nothing opens
    return true;
  };
}
