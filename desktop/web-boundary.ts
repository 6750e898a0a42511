import type { HeaderMap, MainWindow, RequestInfo, Sender, WebSession } from "./toolkit/platform.ts";

/** Where the server of this process answers. Origins are compared whole: 127.0.0.1:34567 is another one. */
export const APP_ORIGIN = "http://127.0.0.1:3456";

interface WebBoundaryOptions {
  session: WebSession;
  mainWindow: () => MainWindow | null;
  /** What writers on this computer must show to the server. No page ever sees it. */
  writeToken: string;
  origin?: string;
}

/** What stands on every answer to the application's page, in the place of the server's own. */
export const PAGE_HEADERS = {
  "Content-Security-Policy": [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self'",
    "img-src 'self' data: blob:",
    "media-src 'self' blob:",
    "worker-src 'self' blob:",
    "connect-src 'self'",
    "object-src 'none'",
    "base-uri 'self'",
  ].join("; "),
  "X-Content-Type-Options": "nosniff",
  "X-Frame-Options": "DENY",
  "Referrer-Policy": "strict-origin",
} as const;

/** The library's own files. An HTML or SVG file among them could otherwise act as the application. */
const MEDIA_PATH = /^\/(covers|downloads|images)\//;

/**
 * Keeps the application's page apart from everything else that the window could show. Answers the test that tells its
 * messages from those of others.
 */
export function createWebBoundary({ session, mainWindow, writeToken, origin = APP_ORIGIN }: WebBoundaryOptions) {
  session.allowPermissions(["clipboard-sanitized-write", "fullscreen"]);
  session.onRequest((request) =>
    isTrustedAppRenderer(request) && isAppAddress(request) ? { "X-Local-Token": writeToken } : null,
  );
  session.onResponse((response) =>
    response.page === livePage() && isAppAddress(response) ? securedHeaders(response.headers, response.url) : null,
  );
  return { isTrustedAppRenderer };

  /** Only the main frame of the main window, and only while it shows a page of the application. */
  function isTrustedAppRenderer({ page, frame }: Sender | RequestInfo): boolean {
    return (
      page !== null && page === livePage() && frame !== null && frame === page.mainFrame && frame.origin === origin
    );
  }

  function livePage() {
    const window = mainWindow();
    return window && !window.destroyed ? window.page : null;
  }

  function isAppAddress({ url }: RequestInfo): boolean {
    return URL.canParse(url) && new URL(url).origin === origin;
  }
}

function securedHeaders(headers: HeaderMap, url: string): HeaderMap {
  const isMedia = MEDIA_PATH.test(new URL(url).pathname);
  const policy = PAGE_HEADERS["Content-Security-Policy"];
  const secured = isMedia ? { ...PAGE_HEADERS, "Content-Security-Policy": `${policy}; sandbox` } : PAGE_HEADERS;
  const others = Object.entries(headers).filter(([name]) => !isPageHeader(name));
  return Object.fromEntries([...others, ...Object.entries(secured).map(([name, value]) => [name, [value]])]);
}

export function isPageHeader(name: string): boolean {
  return Object.keys(PAGE_HEADERS).some((own) => own.toLowerCase() === name.toLowerCase());
}
