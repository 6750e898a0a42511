import { randomUUID } from "node:crypto";
import type { Request, RequestHandler } from "express";
import type { Principal } from "./principal.ts";
import type {} from "./request-fields.ts";

/** What the services of the versioned API know about one request. */
export interface RequestContext {
  readonly requestId: string;
  readonly principal: Principal;
  readonly tenantId: string | null;
  readonly workspaceId: string | null;
  /** The task types that the calling plug-in declares; none for every other caller. */
  readonly pluginTaskTypes: readonly string[];
  readonly locale: string;
  readonly client: { readonly ip: string; readonly userAgent: string };
  readonly startedAt: string;
}

declare global {
  namespace Express {
    interface Request {
      context?: RequestContext;
    }
  }
}

interface RequestContextOptions {
  principalResolver: (request: Request) => Principal;
  now?: () => Date;
  defaultLocale?: string;
}

const REQUEST_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/;
const MAX_LANGUAGE_TAG_LENGTH = 64;
const MAX_TASK_TYPE_LENGTH = 96;
const MAX_USER_AGENT_LENGTH = 512;

/** Gives each request its context, and tells the caller the request's id. */
export function createRequestContextMiddleware(options: RequestContextOptions): RequestHandler {
  return (req, res, next) => {
    req.context = createRequestContext(req, options);
    res.set("X-Request-Id", req.context.requestId);
    next();
  };
}

export function createRequestContext(
  request: Request,
  { principalResolver, now = () => new Date(), defaultLocale }: RequestContextOptions,
): RequestContext {
  const principal = principalResolver(request);
  return Object.freeze({
    requestId: resolveRequestId(request),
    principal,
    tenantId: principal.tenantId,
    workspaceId: principal.workspaceId,
    pluginTaskTypes: Object.freeze(pluginTaskTypes(request, principal)),
    locale: resolveLocale(request, defaultLocale),
    client: Object.freeze({
      ip: request.socket.remoteAddress ?? "",
      userAgent: (request.headers["user-agent"] ?? "").slice(0, MAX_USER_AGENT_LENGTH),
    }),
    startedAt: now().toISOString(),
  });
}

/** The caller's own id for the request when it is a plain one, else a new one. */
export function resolveRequestId({ headers }: Pick<Request, "headers">): string {
  const id = headers["x-request-id"];
  return typeof id === "string" && REQUEST_ID.test(id) ? id : `req_${randomUUID()}`;
}

/** The first language that the caller names, whatever weights it gives. */
export function resolveLocale({ headers }: Pick<Request, "headers">, fallback = "en"): string {
  const tag = (headers["accept-language"] ?? "").split(/[,;]/, 1)[0]!.trim();
  if (tag.length > MAX_LANGUAGE_TAG_LENGTH) return fallback;
  try {
    return Intl.getCanonicalLocales(tag)[0] ?? fallback;
  } catch {
    return fallback; // not a language tag, "*" for instance
  }
}

function pluginTaskTypes({ pluginSession }: Request, principal: Principal): string[] {
  if (principal.type !== "plugin" || principal.authMethod !== "plugin-session") return [];
  if (pluginSession?.id !== principal.sessionId || pluginSession?.pluginId !== principal.id) return [];
  const declared: unknown = pluginSession.taskTypes;
  return [...new Set(Array.isArray(declared) ? declared.filter(isTaskType) : [])];
}

function isTaskType(value: unknown): value is string {
  return typeof value === "string" && value !== "" && value.length <= MAX_TASK_TYPE_LENGTH;
}
