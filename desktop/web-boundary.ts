import { PLUGIN_SANDBOX_PATH, PLUGIN_SANDBOX_POLICY } from "../common/plugin-sandbox.ts";
import type { HeaderMap, MainWindow, PageHandle, RequestInfo, Sender, WebSession } from "./toolkit/platform.ts";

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
/** The code of plug-ins. */
const PLUGIN_PATH = /^\/renderer-plugins\//;

/**
 * Keeps the application's page apart from everything else that the window could show. Answers the test that tells its
 * messages from those of others.
 */
export function createWebBoundary({ session, mainWindow, writeToken, origin = APP_ORIGIN }: WebBoundaryOptions) {
  session.allowPermissions(["clipboard-sanitized-write", "fullscreen"]);
  session.onRequest((request) =>
    isAppAddress(request) && (isTrustedAppRenderer(request) || isSandboxLoading(request))
      ? { "X-Local-Token": writeToken }
      : null,
  );
  session.onResponse((response) =>
    response.page === livePage() && isAppAddress(response) ? securedHeaders(response.headers, response.url) : null,
  );
  return { isTrustedAppRenderer };

  /** Only the main frame of the main window, and only while it shows a page of the application. */
  function isTrustedAppRenderer({ page, frame }: Sender | RequestInfo): boolean {
    return showsApplication(page) && frame !== null && frame === page.mainFrame;
  }

  /** The worker of a sandboxed plug-in may load the plug-in's code, and nothing else that takes the token. */
  function isSandboxLoading({ url, page, frame }: RequestInfo): boolean {
    return showsApplication(page) && frame === null && PLUGIN_PATH.test(pathOf(url));
  }

  function showsApplication(page: PageHandle | null): page is PageHandle {
    return page !== null && page === livePage() && page.mainFrame?.origin === origin;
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
  const secured = { ...PAGE_HEADERS, "Content-Security-Policy": policyFor(pathOf(url)) };
  const others = Object.entries(headers).filter(([name]) => !isPageHeader(name));
  return Object.fromEntries([...others, ...Object.entries(secured).map(([name, value]) => [name, [value]])]);
}

function policyFor(path: string): string {
  const policy = PAGE_HEADERS["Content-Security-Policy"];
  if (path === PLUGIN_SANDBOX_PATH) return PLUGIN_SANDBOX_POLICY;
  return MEDIA_PATH.test(path) ? `${policy}; sandbox` : policy;
}

function pathOf(url: string): string {
  return new URL(url).pathname;
}

export function isPageHeader(name: string): boolean {
  return Object.keys(PAGE_HEADERS).some((own) => own.toLowerCase() === name.toLowerCase());
}
