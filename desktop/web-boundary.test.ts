/*
 * Checks the request rule, the response rule and the sender test that createWebBoundary sets up. A
 * fake session catches both rules as they are registered, so the tests call them as plain
 * functions with addresses, pages and frames of their choice, and no network or window is
 * involved. A null from a rule means that the boundary adds or replaces no headers.
 */
import { expect, test } from "vitest";
import type { FrameHandle, HeaderMap, MainWindow, PageHandle, WebSession } from "./toolkit/platform.ts";
import { APP_ORIGIN, createWebBoundary } from "./web-boundary.ts";

const mainFrame: FrameHandle = { origin: APP_ORIGIN, isMain: true };
const page: PageHandle = { mainFrame, send: () => {} };
/**
 * Shares its frame object with page, so that only the identity of the page tells the two apart.
 */
const otherPage: PageHandle = { mainFrame, send: () => {} };

/**
 * The default applies only when the argument is left out. An explicit null is passed on and stands
 * for having no window.
 */
function openBoundary(window: Partial<MainWindow> | null = { page, destroyed: false }) {
  // Both rules are registered while createWebBoundary runs, so they are set before the return
  // reads them.
  let request!: Parameters<WebSession["onRequest"]>[0];
  let response!: Parameters<WebSession["onResponse"]>[0];
  const session: WebSession = {
    onRequest: (rule) => {
      request = rule;
    },
    onResponse: (rule) => {
      response = rule;
    },
    allowPermissions: () => {},
  };
  const mainWindow = () => window as MainWindow | null;
  const { isTrustedAppRenderer } = createWebBoundary({ session, mainWindow, writeToken: "secret" });
  return { request, response, isTrustedAppRenderer };
}

/**
 * Frames are compared by identity, and isMain isn't consulted. That is why the copy of mainFrame
 * fails although all its fields are equal.
 */
const strangers: Record<string, { page?: PageHandle; frame: FrameHandle | null }> = {
  "a worker": { frame: null },
  "a child frame of the application": { frame: { origin: APP_ORIGIN, isMain: false } },
  "the document before this one": { frame: { ...mainFrame } },
  "another page": { page: otherPage, frame: mainFrame },
};
for (const [name, sender] of Object.entries(strangers)) {
  test(`${name} gets neither an answer nor the token`, () => {
    const { request, isTrustedAppRenderer } = openBoundary();
    // The spread comes last, so an entry with a page of its own replaces the default one.
    expect(isTrustedAppRenderer({ page, ...sender })).toBe(false);
    expect(request({ url: `${APP_ORIGIN}/api/models`, page, ...sender })).toBeNull();
  });
}

test("the token goes to the application's own address only, from its own page only", () => {
  const { request, isTrustedAppRenderer } = openBoundary();
  const headersFor = (url: string) => request({ url, page, frame: mainFrame });
  expect(isTrustedAppRenderer({ page, frame: mainFrame })).toBe(true);
  expect(headersFor(`${APP_ORIGIN}/api/models`)).toEqual({ "X-Local-Token": "secret" });
  // The first address has port 34567, which begins with the right text but is another origin. The
  // second and the last can't be parsed, and localhost is another host even on the same port.
  for (const url of [`${APP_ORIGIN}7/`, `${APP_ORIGIN}.example/`, "http://localhost:3456/", "no address"]) {
    expect(headersFor(url)).toBeNull();
  }
  for (const window of [null, { page, destroyed: true }]) {
    expect(openBoundary(window).isTrustedAppRenderer({ page, frame: mainFrame })).toBe(false);
  }
  // This page is live and the frame is its main frame, so the origin with port 34567 is the only
  // reason for the refusal.
  const elsewhere: PageHandle = { ...page, mainFrame: { origin: `${APP_ORIGIN}7`, isMain: true } };
  const left = openBoundary({ page: elsewhere, destroyed: false });
  expect(left.isTrustedAppRenderer({ page: elsewhere, frame: elsewhere.mainFrame })).toBe(false);
});

test("a worker may load the code of plug-ins, but no stranger can", () => {
  const code = `${APP_ORIGIN}/renderer-plugins/tidier/0/main.js`;
  const { request } = openBoundary();
  expect(request({ url: code, page, frame: null })).toEqual({ "X-Local-Token": "secret" });
  // URL parsing resolves the dots, so the path that is tested is /api/models and no longer begins
  // with /renderer-plugins/.
  expect(request({ url: `${APP_ORIGIN}/renderer-plugins/../api/models`, page, frame: null })).toBeNull();
  expect(request({ url: code, page: otherPage, frame: null })).toBeNull();
  const left: PageHandle = { ...page, mainFrame: { origin: "http://example.com", isMain: true } };
  expect(openBoundary({ page: left, destroyed: false }).request({ url: code, page: left, frame: null })).toBeNull();
});

test("every answer to the window ends with one policy of ours, and the library's files stay in their sandbox", () => {
  const { response } = openBoundary();
  // The lower-case names must be recognised too, or the server's policy would stay beside the new
  // one under a second key. ETag isn't a page header and passes through.
  const came: HeaderMap = { "content-security-policy": ["sandbox"], "x-frame-options": ["SAMEORIGIN"], ETag: ["1"] };
  const headersOf = (path: string, from = page) =>
    response({ url: APP_ORIGIN + path, page: from, frame: null, headers: came });

  const { "Content-Security-Policy": policy, ...others } = headersOf("/")!;
  expect(policy).toEqual([expect.stringMatching(/^default-src 'self'; script-src 'self'; .*; base-uri 'self'$/)]);
  expect(others).toEqual({
    ETag: ["1"],
    "X-Content-Type-Options": ["nosniff"],
    "X-Frame-Options": ["DENY"],
    "Referrer-Policy": ["strict-origin"],
  });
  for (const path of ["/covers/a.svg", "/downloads/a/b.html", "/images/a.svg"]) {
    expect(headersOf(path)!["Content-Security-Policy"]).toEqual([`${policy![0]}; sandbox`]);
  }
  // This path gets a policy in place of the page's, whereas the media paths above keep the page's
  // policy and add sandbox to it.
  const sandbox = headersOf("/plugin-sandbox-worker.js")!;
  expect(sandbox["Content-Security-Policy"]).toEqual(["default-src 'none'; script-src 'self'"]);
  expect(headersOf("/", otherPage)).toBeNull();
});
