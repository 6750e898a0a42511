import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { loggedJson } from "../core/logged-value.ts";
import { tryParse } from "../db/asset-record.ts";
import type { PolicyEngine } from "./policy-engine.ts";

export interface ToolCall {
  toolName: string;
  args: unknown;
  actor: EventActor;
}

/** A row that waits for the end of its call. */
interface StartedLog {
  id: string;
  callId: string;
  startedAt: number;
}

interface ToolEnd {
  status: "succeeded" | "failed" | "blocked";
  result?: unknown;
  error?: string;
}

interface ToolLogRow {
  id: string;
  call_id: string | null;
  plugin_id: string | null;
  tool_name: string;
  actor_type: string;
  actor_id: string;
  risk_level: string | null;
  status: string;
  started_at: number;
  finished_at: number | null;
  duration_ms: number | null;
  args_json: string | null;
  result_json: string | null;
  error_message: string | null;
}

export const TOOL_LOG_STATES = ["started", "succeeded", "failed", "blocked"];
const JSON_LIMITS = { maxBytes: 12_000, previewLength: 11_500 };
const MAX_ERROR_LENGTH = 2_000;

/** Keeps a row for each call of a tool. A row that can't be written holds up no call. */
export function createToolLog({ db, policyEngine }: { db: Database; policyEngine: PolicyEngine }) {
  return { startToolLog, finishToolLog };

  function startToolLog({ toolName, args, actor }: ToolCall): StartedLog {
    const log = { id: randomUUID(), callId: randomUUID(), startedAt: Date.now() };
    warnOfFailure("start", () =>
      db
        .prepare(`
          INSERT INTO agent_tool_logs (
            id, call_id, plugin_id, tool_name, actor_type, actor_id, risk_level, status, started_at, args_json
          ) VALUES (?, ?, ?, ?, ?, ?, ?, 'started', ?, ?)
        `)
        .run(
          log.id,
          log.callId,
          pluginOf(toolName, actor),
          toolName,
          actor.type,
          actor.id,
          policyEngine.getRiskLevel(toolName),
          log.startedAt,
          loggedJson(args ?? {}, JSON_LIMITS),
        ),
    );
    return log;
  }

  function finishToolLog({ id, startedAt }: StartedLog, { status, result, error }: ToolEnd): void {
    const now = Date.now();
    warnOfFailure("finish", () =>
      db
        .prepare(`
          UPDATE agent_tool_logs
          SET status = ?, finished_at = ?, duration_ms = ?, result_json = ?, error_message = ?
          WHERE id = ?
        `)
        .run(
          status,
          now,
          Math.max(0, now - startedAt),
          result === undefined || result === null ? null : loggedJson(result, JSON_LIMITS),
          error === undefined ? null : error.slice(0, MAX_ERROR_LENGTH),
          id,
        ),
    );
  }
}

/** The plug-in that the tool belongs to, else the one that calls it. */
function pluginOf(toolName: string, actor: EventActor): string | null {
  if (toolName.includes(":")) return toolName.split(":", 1)[0]!;
  return actor.type === "plugin" ? actor.id : null;
}

function warnOfFailure(step: "start" | "finish", write: () => unknown): void {
  try {
    write();
  } catch (error) {
    console.warn(`[tool-log] ${step} failed:`, (error as Error).message);
  }
}

/** The newest calls first; an empty text stands for any. `since` is in epoch milliseconds. */
export function listToolLogs(
  db: Database,
  wanted: { pluginId: string; toolName: string; status: string; since: number; limit: number },
) {
  return db
    .prepare<object, ToolLogRow>(`
      SELECT * FROM agent_tool_logs
      WHERE :pluginId IN ('', plugin_id) AND :toolName IN ('', tool_name) AND :status IN ('', status)
        AND started_at >= :since
      ORDER BY started_at DESC, rowid DESC
      LIMIT :limit
    `)
    .all(wanted)
    .map((row) => ({
      id: row.id,
      callId: row.call_id,
      pluginId: row.plugin_id,
      toolName: row.tool_name,
      actorType: row.actor_type,
      actorId: row.actor_id,
      riskLevel: row.risk_level,
      status: row.status,
      startedAt: row.started_at,
      finishedAt: row.finished_at,
      durationMs: row.duration_ms,
      args: tryParse<unknown>(row.args_json, null),
      result: tryParse<unknown>(row.result_json, null),
      error: row.error_message,
    }));
}
