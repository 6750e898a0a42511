/*
 * Tests the gate of createDesktopReadAuth over real HTTP: who gets in, how a ticket becomes a
 * session cookie, and when both end. Each gate stands before an application that answers 204, so
 * another status comes from the gate itself. Time stands still until a test moves the clock, which
 * makes the time limits exact. Tickets and sessions stay in the gate between requests, so the
 * order of steps within a test matters.
 */
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import express from "express";
import { expect, test } from "vitest";
import { serve } from "../../testing/served-app.ts";
import { createDesktopReadAuth } from "./desktop-read-auth.ts";

const TOKEN = "token";
const HOST = "127.0.0.1:3456";
/**
 * The gate compares Host and Origin with its default origin, not with the address the test server
 * listens on.
 */
const PAGE = { Host: HOST, Origin: `http://${HOST}`, "Content-Type": "application/json" };
const SECOND_MS = 1000;
const HOUR_MS = 3_600_000;

/** A gate with a clock that the test moves, before an application that answers 204 to whoever gets in. */
async function startGate({ desktop = true } = {}) {
  // An object, so that the gate reads the new time after a test changes `now`.
  const clock = { now: 0 };
  const gate = createDesktopReadAuth({ desktop, token: TOKEN, readConfig: () => ({}), now: () => clock.now });
  const address = await serve(express().use(gate.middleware, (_req, res) => void res.status(204).end()));
  return { ...gate, clock, send, exchange };

  async function send(target: string, headers: Record<string, string> = {}, body?: unknown) {
    const [method, path] = target.split(" ");
    const sent = request(address + path, { method, agent: false, headers: { Host: HOST, ...headers } });
    sent.end(body && JSON.stringify(body));
    const [response] = (await once(sent, "response")) as [IncomingMessage];
    const text = (await response.toArray()).join("");
    // Keeps name and value without the attributes, ready to be sent back as a Cookie header; empty
    // when none was set.
    const cookie = response.headers["set-cookie"]?.[0]?.split(";")[0] ?? "";
    // A 204 has no body, and JSON.parse would throw on the empty text.
    return { status: response.statusCode, cookie, body: text && JSON.parse(text) };
  }

  function exchange(ticket: unknown, headers: Record<string, string> = PAGE) {
    return send("POST /api/desktop-session/exchange", headers, { ticket });
  }
}

test("without a credential only the page's shell and the identity challenge are served", async () => {
  const { send } = await startGate();
  const challenge = "/api/runtime-identity?challenge=0123456789abcdef0123456789abcdef";
  // main-Ab_1.js fits the asset pattern, while main.min.js fails for its second dot and data.json
  // for its ending. The challenge takes exactly 32 hex digits and no further parameter.
  const targets = {
    "GET /": 204,
    "HEAD /index.html?x=1": 204,
    "GET /assets/main-Ab_1.js": 204,
    "GET /fonts/a/b.woff2": 204,
    "GET /pdf/cmaps/UniGB-UCS2-H.bcmap": 204, // workers ask for these, who never have a credential
    "GET /assets/main.min.js": 401,
    "GET /assets/../api/models.js": 401,
    "GET /assets/data.json": 401,
    "POST /": 401,
    "GET /covers/a.png": 401,
    "GET /api/models": 401,
    [`GET ${challenge}`]: 204,
    [`GET ${challenge}0`]: 401,
    [`GET ${challenge}&x=1`]: 401,
    [`POST ${challenge}`]: 401,
    "GET /api/desktop-session/status": 401,
  };
  for (const [target, status] of Object.entries(targets)) {
    // The target is compared along with the status so that a failure names it.
    expect([target, (await send(target)).status]).toEqual([target, status]);
  }
  expect((await send("GET /api/models", { "X-Local-Token": TOKEN })).status).toBe(204);
  // As long as the real token and different only in its last letter.
  expect((await send("GET /api/models", { "X-Local-Token": "tokem" })).status).toBe(401);
});

test("a ticket pairs one browser, for half a minute, and only at the page's own request", async () => {
  const { mintTicket, clock, exchange, send } = await startGate();
  expect(mintTicket("wrong")).toBeUndefined();
  const ticket = mintTicket(TOKEN)!;
  // A wrong host, origin or address gives 403 before the body is read. An extra member, a changed
  // ticket or a compressed body gives 401. None of these attempts may use up the ticket, since the
  // plain exchange after them has to succeed.
  expect((await exchange(ticket, { ...PAGE, Host: "localhost:3456" })).status).toBe(403);
  expect((await exchange(ticket, { ...PAGE, Origin: "http://localhost:3456" })).status).toBe(403);
  expect((await send("POST /api/desktop-session/exchange?x", PAGE, { ticket })).status).toBe(403);
  expect((await send("POST /api/desktop-session/exchange", PAGE, { ticket, more: 1 })).status).toBe(401);
  expect((await exchange(ticket.toUpperCase())).status).toBe(401);
  expect((await exchange(ticket, { ...PAGE, "Content-Encoding": "gzip" })).status).toBe(401);
  expect(await exchange(ticket)).toMatchObject({ status: 200, body: { authorized: true } });
  expect((await exchange(ticket)).status).toBe(401);

  const late = mintTicket(TOKEN);
  // Exactly 30 seconds is already too late.
  clock.now += 30 * SECOND_MS;
  expect((await exchange(late)).status).toBe(401);
});

test("32 tickets wait at most, and a seventeenth browser takes the place of the first", async () => {
  const { mintTicket, revokeAll, clock, exchange, send } = await startGate();
  for (let count = 0; count < 32; count++) expect(mintTicket(TOKEN)).toBeDefined();
  expect(mintTicket(TOKEN)).toBeUndefined();
  // Lets the 32 waiting tickets expire; otherwise no new one could be minted below.
  clock.now += 30 * SECOND_MS;

  const cookies: string[] = [];
  // Each ticket is exchanged at once, so the limit on waiting tickets plays no part. The
  // seventeenth session pushes out cookies[0], which leaves 1 to 16.
  for (let count = 0; count < 17; count++) cookies.push((await exchange(mintTicket(TOKEN))).cookie);
  const read = async (cookie = "") => (await send("GET /api/models", { Cookie: cookie })).status;
  expect([await read(cookies[0]), await read(cookies[1]), await read(cookies[16])]).toEqual([401, 204, 204]);

  const logout = await send("POST /api/desktop-session/logout", { ...PAGE, Cookie: cookies[1]! });
  expect(logout).toMatchObject({ status: 200, body: { authorized: false } });
  expect([await read(cookies[1]), await read(cookies[2])]).toEqual([401, 204]);
  // cookies[2] was accepted just before, so it is the passing of eight hours that ends it.
  clock.now += 8 * HOUR_MS;
  expect(await read(cookies[2])).toBe(401);

  const { cookie } = await exchange(mintTicket(TOKEN));
  expect([revokeAll("wrong"), await read(cookie)]).toEqual([false, 204]);
  expect([revokeAll(TOKEN), await read(cookie)]).toEqual([true, 401]);
});

test("a server by itself lets everyone pass, and pairs nobody", async () => {
  const { mintTicket, exchange, send } = await startGate({ desktop: false });
  const status = await send("GET /api/desktop-session/status");
  expect(status).toMatchObject({ status: 200, body: { authorized: true, mode: "standalone-or-lan" } });
  expect((await send("GET /api/models")).status).toBe(204);
  // Even the right token mints nothing here, and the exchange is refused before its ticket is
  // looked at.
  expect([mintTicket(TOKEN), (await exchange("0".repeat(64))).status]).toEqual([undefined, 403]);
});

test("a gate that could not tell its own page, or has no token, is refused", () => {
  const readConfig = () => ({});
  const wrong = [
    { desktop: true, token: "" },
    ...["http://127.0.0.1:80", "http://localhost:3456", "https://127.0.0.1:3456", "nonsense"].map((origin) => ({
      origin,
    })),
  ];
  for (const options of wrong) {
    // The options come last so that the first case can switch `desktop` on, where an empty token
    // is refused.
    expect(() => createDesktopReadAuth({ desktop: false, readConfig, ...options })).toThrow(
      "DESKTOP_AUTH_CONFIGURATION_INVALID",
    );
  }
});
