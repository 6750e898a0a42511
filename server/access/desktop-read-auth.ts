import express, { type Request, type Response } from "express";
import { isPlainRecord } from "../../common/exact-record.ts";
import type { Settings } from "../core/config.ts";
import { equalInConstantTime } from "../core/constant-time.ts";
import { createBrowserPairing } from "./browser-pairing.ts";
import { isLoopbackRequest, singleHost } from "./request-authority.ts";
import type {} from "./request-fields.ts";

const STATUS_PATH = "/api/desktop-session/status";
const EXCHANGE_PATH = "/api/desktop-session/exchange";
const LOGOUT_PATH = "/api/desktop-session/logout";
const IDENTITY_CHALLENGE = /^\/api\/runtime-identity\?challenge=[0-9a-f]{32}$/;

const COOKIE = "qz_desktop_session";
const COOKIE_ATTRIBUTES = "Path=/; HttpOnly; SameSite=Strict";
const MAX_COOKIE_HEADER_LENGTH = 8192;
const MAX_TOKEN_LENGTH = 512;

/** What a browser loads before it is paired: the page's shell, and nothing of the library. */
const BOOT_PATHS = new Set([
  "/",
  "/index.html",
  "/logo.png",
  "/favicon.ico",
  "/tray-icon.png",
  "/plugin-system.js",
  "/plugin-sandbox-host.js",
  "/plugin-sandbox-worker.js",
  "/agent-tool-spec.js",
  "/plugin-db.js",
]);
const BOOT_ASSET = /^\/(assets|fonts|pdf|three)(\/[A-Za-z0-9_-]+)+\.(js|mjs|css|woff|woff2|ttf|png|svg|bcmap|pfb)$/;

interface DesktopReadAuthOptions {
  /** Whether the server belongs to a desktop launch; otherwise the gate stands open. */
  desktop: boolean;
  /** The secret of this launch, which the main window shows with every request. */
  token?: string;
  origin?: string;
  readConfig: () => Settings;
  now?: () => number;
}

/** What the desktop shell may do with browsers; it shows the token of this launch each time. */
export interface DesktopBrowserSessions {
  /** A ticket with which one browser can pair itself, within half a minute. */
  mintTicket(token: unknown): string | undefined;
  /** Ends every pairing; false when the token is wrong. */
  revokeAll(token: unknown): boolean;
}

/** In a desktop launch, keeps out every program that can merely reach the port: reading takes a credential too. */
export function createDesktopReadAuth({
  desktop,
  token = "",
  origin = "http://127.0.0.1:3456",
  readConfig,
  now = Date.now,
}: DesktopReadAuthOptions) {
  if (!isLocalOrigin(origin) || (desktop && !token)) throw new Error("DESKTOP_AUTH_CONFIGURATION_INVALID");
  const pairing = createBrowserPairing(now);
  const parseTicket = express.json({ type: "application/json", limit: 2048, strict: true, inflate: false });
  return Object.freeze({ middleware, isMainWindow, mintTicket, revokeAll });

  function mintTicket(shownToken: unknown): string | undefined {
    return isToken(shownToken) ? pairing.mintTicket() : undefined;
  }

  function revokeAll(shownToken: unknown): boolean {
    if (!isToken(shownToken)) return false;
    pairing.endAll();
    return true;
  }

  async function middleware(req: Request, res: Response, next: () => void) {
    const isOpen = !desktop || (!isLoopbackRequest(req) && readConfig().lanEnabled === true);
    if (req.url === STATUS_PATH && isRead(req)) return answerStatus(req, res, isOpen);
    if (pathOf(req) === EXCHANGE_PATH) return answerExchange(req, res);
    if (pathOf(req) === LOGOUT_PATH) return answerLogout(req, res);
    if (isOpen) return next();
    if (hasCredential(req)) {
      req.desktopSessionAuthorized = true;
      return next();
    }
    if (mayPassWithoutCredential(req)) return next();
    refuse(res, 401);
  }

  function answerStatus(req: Request, res: Response, isOpen: boolean) {
    if (!isOpen && !hasCredential(req)) return refuse(res, 401);
    answer(res, { authorized: true, mode: isOpen ? "standalone-or-lan" : "desktop" });
  }

  async function answerExchange(req: Request, res: Response) {
    if (!isSessionRequest(req)) return refuse(res, 403);
    const secret = pairing.exchangeTicket(ticketOf(await readBody(req, res)));
    if (!secret) return refuse(res, 401);
    res.set("Set-Cookie", `${COOKIE}=${secret}; ${COOKIE_ATTRIBUTES}`);
    answer(res, { authorized: true });
  }

  function answerLogout(req: Request, res: Response) {
    const secret = sessionCookie(req);
    if (!isSessionRequest(req) || !secret || !pairing.hasSession(secret)) return refuse(res, 403);
    pairing.endSession(secret);
    res.set("Set-Cookie", `${COOKIE}=; ${COOKIE_ATTRIBUTES}; Max-Age=0`);
    answer(res, { authorized: false });
  }

  /** Whether a page of this very server sends it, to one of the two routes that change sessions. */
  function isSessionRequest(req: Request): boolean {
    return desktop && req.method === "POST" && req.url === pathOf(req) && isFromLocalOrigin(req);
  }

  function isFromLocalOrigin(req: Request): boolean {
    const { headers } = req;
    return isLoopbackRequest(req) && `http://${singleHost(req)}` === origin && headers.origin === origin;
  }

  function hasCredential(req: Request): boolean {
    return isMainWindow(req) || pairing.hasSession(sessionCookie(req)) || req.trustedAgent === true;
  }

  /** Only the desktop's own window can show the token of this launch. */
  function isMainWindow(req: Request): boolean {
    return isToken(req.get("X-Local-Token"));
  }

  function isToken(value: unknown): boolean {
    return (
      desktop && typeof value === "string" && value.length <= MAX_TOKEN_LENGTH && equalInConstantTime(value, token)
    );
  }

  function mayPassWithoutCredential(req: Request): boolean {
    if (req.method === "OPTIONS") return isFromLocalOrigin(req);
    if (req.method === "GET" && IDENTITY_CHALLENGE.test(req.url)) return true;
    return isRead(req) && publicBootPath(pathOf(req));
  }

  /** The parsed body; nothing when it is refused, for whatever reason. */
  function readBody(req: Request, res: Response): Promise<unknown> {
    return new Promise((done) => parseTicket(req, res, (error) => done(error ? undefined : req.body)));
  }
}

function publicBootPath(path: string): boolean {
  return BOOT_PATHS.has(path) || BOOT_ASSET.test(path);
}

function isLocalOrigin(origin: string): boolean {
  if (!URL.canParse(origin)) return false;
  const url = new URL(origin);
  return url.origin === origin && url.protocol === "http:" && url.hostname === "127.0.0.1";
}

function isRead({ method }: Request): boolean {
  return method === "GET" || method === "HEAD";
}

function pathOf({ url }: Request): string {
  return url.split("?", 1)[0]!;
}

function ticketOf(body: unknown): unknown {
  return isPlainRecord(body) && Object.keys(body).length === 1 ? body.ticket : undefined;
}

/** The value of the session cookie. Two of them are none: another program on this computer may have set the first. */
function sessionCookie({ headers }: Request): string | undefined {
  const { cookie = "" } = headers;
  if (cookie.length > MAX_COOKIE_HEADER_LENGTH) return undefined;
  const values = cookie
    .split(";")
    .map((part) => part.trim())
    .filter((part) => part.startsWith(`${COOKIE}=`))
    .map((part) => part.slice(COOKIE.length + 1));
  return values.length === 1 ? values[0] : undefined;
}

function answer(res: Response, body: { authorized: boolean; mode?: string }): void {
  res.set("Cache-Control", "no-store").json(body);
}

function refuse(res: Response, status: 401 | 403): void {
  res.set("Cache-Control", "no-store").status(status).json({ error: "DESKTOP_SESSION_REQUIRED" });
}
