import { randomBytes, randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { Request } from "express";
import { recordOrEmpty, type UnknownRecord } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import { pluginRuntimeOf } from "../../common/plugin-platform.ts";
import type { PluginSession } from "../access/request-fields.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { parseArr } from "../db/asset-record.ts";
import { digest } from "../files/exact-folder.ts";
import type { ReadPluginSignature } from "./packages/plugin-signature-status.ts";
import { isSwitchedOff } from "./plugin-directory.ts";
import type { DiscoveredPlugin, PluginDiscovery } from "./plugin-discovery.ts";
import type { PluginRuntimeAdmission, PluginRuntimeTrust } from "./plugin-runtime-trust.ts";

export const PLUGIN_SESSION_CONTRACT = "plivora.plugin-session.v1";
const PLUGIN_SESSION_TTL_SECONDS = 1200;

export interface PluginSessionServices {
  db: Database;
  plugins: PluginDiscovery & Pick<PluginRuntimeTrust, "isReleaseAllowed">;
  pluginRuntimeTrust: Pick<PluginRuntimeTrust, "authorize">;
  readPluginSignature: ReadPluginSignature;
  emitEvent: EmitEvent;
}

/** What a plug-in gets to run: the way to its code, and the token that its requests must show. */
interface IssuedPluginSession {
  contractVersion: typeof PLUGIN_SESSION_CONTRACT;
  sessionId: string;
  token: string;
  pluginId: string;
  permissions: unknown[];
  taskTypes: string[];
  securityMode: string;
  expiresAt: string;
  runtime: PluginRuntimeAdmission;
}

export interface Refusal {
  statusCode: number;
  message: string;
}

/** Whose request it is, or why it is refused; of a refused one, the session may be known. */
export type Judgement<Reason extends Refusal = Refusal> =
  { session: PluginSession; refusal?: undefined } | { session?: PluginSession; refusal: Reason };

interface SessionRow {
  session_id: string;
  plugin_id: string;
  security_mode: string;
  permissions_json: string;
  task_types_json: string;
  user_id: string;
  workspace_id: string;
  expires_at: string;
  revoked_at: string | null;
}

const MAX_NAME_LENGTH = 128;
const MAX_TASK_TYPE_LENGTH = 96;
const ACTOR = ["system", "plugin-security"] as const;

/** Tells plug-ins apart by short-lived sessions. Of a token only the digest is kept. */
export function createPluginSessions(services: PluginSessionServices) {
  const { db, plugins, pluginRuntimeTrust, readPluginSignature, emitEvent } = services;
  return { issueSession, authenticate, revokePluginSessions };

  /** Lets a plug-in run, or throws. The user may be asked first, so this can take its time. */
  async function issueSession(
    pluginId: string,
    { allowConfirmation = false, userId = "local", workspaceId = "default" } = {},
  ): Promise<IssuedPluginSession> {
    requireUsable(pluginId); // nobody is asked about a plug-in that couldn't run anyway
    const runtime = await pluginRuntimeTrust.authorize(pluginId, { allowConfirmation });
    const { source } = requireUsable(pluginId);

    const { manifest } = runtime;
    const token = randomBytes(32).toString("base64url");
    const now = Date.now();
    const issuedAt = new Date(now).toISOString();
    const session = {
      contractVersion: PLUGIN_SESSION_CONTRACT,
      sessionId: `ps_${randomUUID()}`,
      token,
      pluginId,
      permissions: Array.isArray(manifest.permissions) ? manifest.permissions : [],
      taskTypes: declaredTaskTypes(manifest),
      securityMode: securityModeOf(manifest, source),
      expiresAt: new Date(now + PLUGIN_SESSION_TTL_SECONDS * 1000).toISOString(),
    } as const;
    db.prepare(`
      INSERT INTO plugin_sessions (
        session_id, plugin_id, token_hash, security_mode, permissions_json, task_types_json,
        user_id, workspace_id, issued_at, expires_at, last_seen_at
      ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
    `).run(
      session.sessionId,
      pluginId,
      digest(token),
      session.securityMode,
      JSON.stringify(session.permissions),
      JSON.stringify(session.taskTypes),
      userId.slice(0, MAX_NAME_LENGTH),
      workspaceId.slice(0, MAX_NAME_LENGTH),
      issuedAt,
      session.expiresAt,
      issuedAt,
    );
    const { sessionId, securityMode } = session;
    emitEvent("plugin.session_issued", ...ACTOR, { pluginId, sessionId, securityMode });
    return { ...session, runtime };
  }

  /** Finds the session that a request shows. */
  function authenticate(req: Request): Judgement {
    const token = /^PluginSession\s+(\S.*)$/i.exec(req.get("Authorization") ?? "")?.[1];
    if (!token) return { refusal: { statusCode: 401, message: "Plugin session token is required." } };
    const row = db
      .prepare<[string], SessionRow>("SELECT * FROM plugin_sessions WHERE token_hash = ?")
      .get(digest(token));
    if (!row) return { refusal: { statusCode: 401, message: "Plugin session token is invalid." } };
    const session = toSession(row);
    const refusal = refusalOf(row, req);
    return refusal ? { session, refusal } : { session };
  }

  function refusalOf(row: SessionRow, req: Request): Refusal | undefined {
    const { plugin_id: pluginId, session_id: sessionId } = row;
    const differs = (header: string, expected: string) => (req.get(header) ?? expected) !== expected;
    if (row.revoked_at) return { statusCode: 401, message: "Plugin session has been revoked." };
    if (row.expires_at <= new Date().toISOString()) {
      return { statusCode: 401, message: "Plugin session has expired." };
    }
    if (!plugins.isReleaseAllowed(pluginId)) {
      return { statusCode: 403, message: "PLUGIN_NOT_AVAILABLE_IN_RELEASE" };
    }
    if (isSwitchedOff(db, pluginId)) {
      revokePluginSessions(pluginId);
      return { statusCode: 403, message: "Plugin is disabled." };
    }
    if ((req.get("X-Actor-Type") ?? "plugin").toLowerCase() !== "plugin") {
      return { statusCode: 403, message: "Plugin session requires plugin actor type." };
    }
    if (differs("X-Plugin-Session", sessionId)) {
      return { statusCode: 403, message: "Plugin session identifier does not match authenticated session." };
    }
    if (differs("X-Actor-Id", pluginId)) {
      return { statusCode: 403, message: "Plugin session identity does not match request actor." };
    }
    return undefined;
  }

  /** Ends every session of a plug-in; answers how many there were. */
  function revokePluginSessions(pluginId: string, reason = "plugin-disabled"): number {
    const { changes: count } = db
      .prepare(`
        UPDATE plugin_sessions SET revoked_at = ?, revoke_reason = ?
        WHERE plugin_id = ? AND revoked_at IS NULL
      `)
      .run(new Date().toISOString(), reason, pluginId);
    if (count > 0) emitEvent("plugin.sessions_revoked", ...ACTOR, { pluginId, reason, count });
    return count;
  }

  function requireUsable(pluginId: string): DiscoveredPlugin {
    const plugin = plugins.find(pluginId);
    if (!plugin) throw new Failure(403, "Plugin not found.");
    if (!plugins.isReleaseAllowed(pluginId)) throw new Failure(403, "PLUGIN_NOT_AVAILABLE_IN_RELEASE");
    if (isSwitchedOff(db, pluginId)) throw new Failure(403, `Plugin "${pluginId}" is disabled.`);
    if (readPluginSignature(plugin).signatureStatus === "invalid") {
      throw new Failure(403, `Plugin "${pluginId}" has an invalid signature.`);
    }
    return plugin;
  }
}

/** The types of tasks that a manifest wants to create. */
function declaredTaskTypes({ contributes }: UnknownRecord): string[] {
  const { capabilities } = recordOrEmpty(contributes);
  if (!Array.isArray(capabilities)) return [];
  return capabilities
    .map((capability) => (typeof capability === "string" ? capability : recordOrEmpty(capability).id))
    .filter((type): type is string => typeof type === "string" && type.length <= MAX_TASK_TYPE_LENGTH);
}

function securityModeOf(manifest: UnknownRecord, source: DiscoveredPlugin["source"]): string {
  if (pluginRuntimeOf(manifest) === "worker") return "worker-rpc";
  return source === "builtin" ? "trusted" : "legacy-trusted";
}

function toSession(row: SessionRow): PluginSession {
  return {
    id: row.session_id,
    pluginId: row.plugin_id,
    securityMode: row.security_mode,
    permissions: [...new Set(parseArr<string>(row.permissions_json))],
    taskTypes: parseArr<string>(row.task_types_json),
    userId: row.user_id,
    tenantId: "local",
    workspaceId: row.workspace_id,
  };
}
