import { randomUUID } from "node:crypto";
import type { Request, RequestHandler } from "express";
import { createPluginSessions, type Judgement, type PluginSessionServices, type Refusal } from "./plugin-sessions.ts";
import { isClosedToPlugins, permissionForRequest } from "./request-permission.ts";

interface NotedRefusal extends Refusal {
  /** What the audit says in the place of the message. */
  reason?: string;
}

export type PluginSecurity = ReturnType<typeof createPluginSecurity>;

const RATE_WINDOW_MS = 60_000;
const RATE_MAX_REQUESTS = 300;

/**
 * Knows plug-ins by their sessions, and holds what they ask for against what their manifests declare. It looks only at
 * requests that say they are a plug-in's. That is no wall around plug-ins: their code is the page's, and can ask as it.
 */
export function createPluginSecurity(services: PluginSessionServices) {
  const { db } = services;
  const { issueSession, authenticate, revokePluginSessions } = createPluginSessions(services);
  const isWithinRate = createRateLimit();
  return { issueSession, revokePluginSessions, middleware };

  function middleware(...[req, res, next]: Parameters<RequestHandler>): void {
    if (!isPluginRequest(req)) {
      next();
      return;
    }
    const requestId = req.get("X-Request-Id")?.slice(0, 128) || randomUUID();
    const judgement = judge(req);
    note(req, requestId, judgement);
    if (judgement.refusal) {
      const { statusCode, message } = judgement.refusal;
      res.status(statusCode).json({ error: message, requestId });
      return;
    }
    req.pluginSession = judgement.session;
    req.actor = { type: "plugin", id: judgement.session.pluginId };
    next();
  }

  function judge(req: Request): Judgement<NotedRefusal> {
    const judgement = authenticate(req);
    if (judgement.refusal) return judgement;
    const { session } = judgement;
    if (!isWithinRate(session.id)) {
      const message = "Plugin request rate limit exceeded.";
      return { session, refusal: { statusCode: 429, message, reason: "rate-limit" } };
    }
    if (isClosedToPlugins(req)) {
      return { session, refusal: { statusCode: 403, message: "Plugins may not change this." } };
    }
    const permission = permissionForRequest(req);
    if (permission && !session.permissions.includes(permission)) {
      const message = `Plugin does not have permission: ${permission}`;
      return { session, refusal: { statusCode: 403, message, reason: "permission-denied" } };
    }
    return { session };
  }

  /** A row for each request. An allowed look at the events leaves none: plug-ins that listen ask every second. */
  function note(req: Request, requestId: string, { session, refusal }: Judgement<NotedRefusal>): void {
    const now = new Date().toISOString();
    if (!refusal) db.prepare("UPDATE plugin_sessions SET last_seen_at = ? WHERE session_id = ?").run(now, session.id);
    if (!refusal && req.method === "GET" && req.path === "/api/events") return;
    db.prepare(`
      INSERT INTO plugin_api_audit (
        request_id, session_id, plugin_id, method, path, required_permission, decision, status_code, reason, created_at
      ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
    `).run(
      requestId,
      session?.id,
      session?.pluginId,
      req.method,
      req.path,
      permissionForRequest(req),
      refusal ? "denied" : "allowed",
      refusal?.statusCode,
      refusal && (refusal.reason ?? refusal.message),
      now,
    );
  }
}

/** Whether a request says that it comes from a plug-in. */
function isPluginRequest(req: Request): boolean {
  return (
    req.get("X-Actor-Type")?.toLowerCase() === "plugin" ||
    /^PluginSession(\s|$)/i.test(req.get("Authorization") ?? "") ||
    req.get("X-Plugin-Session") !== undefined
  );
}

/** Answers a function that counts the requests of each session, and tells whether one more is fine. */
function createRateLimit(): (sessionId: string) => boolean {
  const windows = new Map<string, { startedAt: number; count: number }>();
  return (sessionId) => {
    const now = performance.now();
    const isOver = ({ startedAt }: { startedAt: number }) => now - startedAt >= RATE_WINDOW_MS;
    let window = windows.get(sessionId);
    if (!window || isOver(window)) {
      for (const [id, other] of windows) if (isOver(other)) windows.delete(id);
      window = { startedAt: now, count: 0 };
      windows.set(sessionId, window);
    }
    window.count++;
    return window.count <= RATE_MAX_REQUESTS;
  };
}
