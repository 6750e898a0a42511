/*
 * Each case sends a real HTTP request through the layers of the request boundary and checks what
 * the client receives. `send` serves the layers with three routes, gives the connection the peer
 * address of the case, and reduces the body to one string: the refusal's text, or "none" when a
 * route was reached. The table `cases` pairs requests with such outcomes, while the last test
 * looks at response headers instead.
 */
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { hostname } from "node:os";
import { expect, test } from "vitest";
import { serveRoutes } from "../../testing/served-app.ts";
import type { Settings } from "../core/config.ts";
import { createRequestBoundary, type RequestBoundaryOptions } from "./request-boundary.ts";

/**
 * The boundary builds its accepted hosts and origins from this number, so `Host` must name it
 * whatever port the test server listens on.
 */
const PORT = 3456;
/**
 * The texts are written out again, not imported, so a change to the wording that clients see fails
 * here.
 */
const OFF = "LAN access is disabled. Enable it in Settings → Network.";
const READ_ONLY = "LAN access is read-only. Write operations are not permitted from remote clients.";
const LOCAL_WRITE = "Local write requests require the app session token (X-Local-Token).";
const LOCAL_ONLY = "This endpoint is only accessible from localhost";
const ORIGIN = "Forbidden: invalid origin";
const HOST = "Invalid request host.";

/**
 * An empty case is a local request with LAN access off, no write token and the development page
 * refused.
 */
interface Case {
  settings?: Settings;
  options?: Partial<RequestBoundaryOptions>;
  /** The address that the request seems to come from. */
  peer?: string;
  headers?: Record<string, string>;
}

/** Sends a request along the layers to one route without a guard and two with one; answers what came back. */
async function send(target: string, { settings = {}, options, peer = "127.0.0.1", headers }: Case) {
  const address = await serveRoutes((app) => {
    const readConfig = () => settings;
    const layers = createRequestBoundary({ port: PORT, readConfig, allowsDevelopmentPage: false, ...options });
    app.use((req, _res, next) => {
      // An own property hides the socket's inherited getter. This has to run before the layers,
      // which judge by `remoteAddress` whether a caller is local.
      Object.defineProperty(req.socket, "remoteAddress", { value: peer });
      next();
    });
    // The order matters: the first layer sets `trustedAgent`, which the next two read, and
    // `corsPolicy` ends an accepted preflight before the write guard or a route sees it.
    app.use(layers.requestBoundary, layers.corsPolicy, layers.localWriteGuard);
    app.all("/open", (_req, res) => void res.json({ error: "none" }));
    app.all("/local", layers.localOnly, (_req, res) => void res.json({ error: "none" }));
    app.all("/guarded", layers.csrfGuard, (_req, res) => void res.json({ error: "none" }));
  });
  const [method, path] = target.split(" ");
  // `agent: false` gives the request a connection of its own. A `Host` in the case replaces the
  // default because it is spread later.
  const sent = request(address + path, {
    method,
    agent: false,
    headers: { Host: `localhost:${PORT}`, ...headers },
  }).end();
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  const text = (await response.toArray()).join("");
  // A preflight is answered with the plain text "OK", which isn't JSON.
  return { headers: response.headers, outcome: text.startsWith("{") ? JSON.parse(text).error : text };
}

const lan = { lanEnabled: true, mcpApiKey: "key" };
const far = "192.0.2.7";
const key = { "X-Api-Key": "key" };
const origin = (Origin: string) => ({ Origin });
const token = { writeToken: "token" };
/**
 * The agent key opens the boundary but not every guard: `localOnly` looks only at the address, and
 * `csrfGuard` still refuses a foreign origin. A distant DELETE without the key passes the host
 * check, has no origin and isn't local, so with LAN access on it ends as read-only. An empty
 * origin is refused because it is present yet matches no accepted one.
 */
const cases: [string, string, Case, string][] = [
  ["another computer while the network is closed", "GET /open", { peer: far }, OFF],
  ["another computer that reads", "GET /open", { peer: far, settings: lan }, "none"],
  ["another computer that writes", "DELETE /open", { peer: far, settings: lan }, READ_ONLY],
  ["another computer at a local route", "GET /local", { peer: far, settings: lan }, LOCAL_ONLY],
  ["a distant agent", "DELETE /open", { peer: far, settings: lan, headers: key }, "none"],
  ["a distant agent at a local route", "GET /local", { peer: far, settings: lan, headers: key }, LOCAL_ONLY],
  [
    "an agent with a foreign page",
    "GET /guarded",
    { settings: lan, headers: { ...key, ...origin("http://a.b") } },
    ORIGIN,
  ],
  ["a foreign page's picture", "GET /guarded", { headers: { "Sec-Fetch-Site": "cross-site" } }, ORIGIN],
  ["a picture of a page on another port", "GET /guarded", { headers: { "Sec-Fetch-Site": "same-site" } }, ORIGIN],
  ["its own page's picture", "GET /guarded", { headers: { "Sec-Fetch-Site": "same-origin" } }, "none"],
  ["an empty key where none is set", "GET /open", { peer: far, headers: { "X-Api-Key": "" } }, OFF],
  ["the computer's own name, closed", "GET /open", { headers: { Host: `${hostname()}:${PORT}` } }, HOST],
  ["the computer's own name, open", "GET /open", { settings: lan, headers: { Host: `${hostname()}:${PORT}` } }, "none"],
  ["a host without its port", "GET /open", { headers: { Host: "localhost" } }, HOST],
  ["a host in capitals", "GET /open", { headers: { Host: `LOCALHOST:${PORT}` } }, "none"],
  ["its own page", "GET /open", { headers: origin(`http://localhost:${PORT}`) }, "none"],
  ["an empty origin", "GET /open", { headers: origin("") }, ORIGIN],
  ["an origin with a path", "GET /open", { headers: origin(`http://localhost:${PORT}/`) }, ORIGIN],
  ["an origin of another scheme", "GET /open", { headers: origin(`https://localhost:${PORT}`) }, ORIGIN],
  ["the development page", "GET /open", { headers: origin("http://localhost:5173") }, ORIGIN],
  [
    "the development page where it is accepted",
    "GET /open",
    { headers: origin("http://localhost:5173"), options: { allowsDevelopmentPage: true } },
    "none",
  ],
  ["a reader without the token", "GET /open", { options: token }, "none"],
  ["a writer without the token", "PATCH /open", { options: token }, LOCAL_WRITE],
  ["a writer with the token", "PATCH /open", { options: token, headers: { "X-Local-Token": "token" } }, "none"],
  ["a preflight", "OPTIONS /local", { options: token }, "OK"],
];
test.each(cases)("%s gets its answer", async (_who, target, request, outcome) => {
  expect((await send(target, request)).outcome).toBe(outcome);
});

test("pages may read what they are allowed to ask, agents' pages from anywhere", async () => {
  const own = `http://127.0.0.1:${PORT}`;
  const allowed = async (request: Case) => (await send("GET /open", request)).headers["access-control-allow-origin"];
  expect(await allowed({ headers: origin(own) })).toBe(own);
  // The `*` is owed to the key: without it, this origin would be refused.
  expect(await allowed({ settings: lan, headers: { ...key, ...origin("http://a.b") } })).toBe("*");
  // else a foreign page could read from the browser's cache what it has loaded as a picture
  expect((await send("GET /open", {})).headers.vary).toBe("Origin");
});
