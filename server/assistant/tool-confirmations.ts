import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { Failure } from "../../common/failure.ts";
import { equalInConstantTime } from "../core/constant-time.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { withoutSecrets } from "../core/logged-value.ts";
import type { AuditLog } from "../core/logs.ts";
import { digest } from "../files/exact-folder.ts";
import type { PolicyDecision } from "./policy-engine.ts";
import type { ToolCall } from "./tool-log.ts";

interface Services {
  db: Database;
  auditLog: AuditLog;
  emitEvent: EmitEvent;
}

/** What confirms a held call. */
export interface ToolConfirmation {
  confirmationId: string;
  confirmationToken: string;
}

interface ConfirmationRow {
  token_hash: string;
  args_json: string;
  actor_type: string;
  actor_id: string;
  status: "pending" | "consumed";
  expires_at: number;
}

const VALID_FOR_SECONDS = 300;
const CIPHER = "aes-256-gcm";
const TAG_BYTES = 16;
/** It may be the same for all, since every token seals one text only. */
const IV = Buffer.alloc(12);

const notUsable = () => new Failure(409, "Confirmation is expired or already consumed");

/** Holds a call until the user confirms it, and tells what confirms it. */
export function createToolConfirmation(
  { db, auditLog, emitEvent }: Services,
  { toolName, args, actor }: ToolCall,
  policy: PolicyDecision,
): ToolConfirmation & { expiresAt: number } {
  const confirmationId = randomUUID();
  const confirmationToken = randomBytes(32).toString("hex");
  const now = nowInSeconds();
  const expiresAt = now + VALID_FOR_SECONDS;
  db.prepare(`
    INSERT INTO agent_tool_confirmations (
      id, token_hash, tool_name, args_json, actor_type, actor_id, policy_json, status, created_at, expires_at
    ) VALUES (?, ?, ?, ?, ?, ?, ?, 'pending', ?, ?)
  `).run(
    confirmationId,
    digest(confirmationToken),
    toolName,
    seal(JSON.stringify(args ?? {}), confirmationToken),
    actor.type,
    actor.id,
    JSON.stringify(withoutSecrets(policy)),
    now,
    expiresAt,
  );
  const after = { confirmationId, expiresAt, policyDecisions: policy.decisions };
  auditLog(actor, "TOOL_CONFIRMATION_REQUESTED", "agent_tools", toolName, withoutSecrets(args), after);
  emitEvent("agent.tool_confirmation_requested", actor, null, { confirmationId, toolName, expiresAt });
  return { confirmationId, confirmationToken, expiresAt };
}

/** Uses a confirmation up, and answers the arguments of its call and who made it. */
export function consumeToolConfirmation(
  { db, auditLog }: Services,
  toolName: string,
  { confirmationId, confirmationToken }: ToolConfirmation,
  confirmedBy: EventActor,
): { args: unknown; requestedBy: EventActor } {
  const held = db
    .prepare<[string, string], ConfirmationRow>("SELECT * FROM agent_tool_confirmations WHERE id = ? AND tool_name = ?")
    .get(confirmationId, toolName);
  if (!held) throw new Failure(404, "Confirmation not found");
  const now = nowInSeconds();
  if (held.status !== "pending" || held.expires_at <= now) throw notUsable();
  if (!equalInConstantTime(digest(confirmationToken), held.token_hash)) {
    const after = { confirmationId, reason: "invalid_token" };
    auditLog(confirmedBy, "TOOL_CONFIRMATION_REJECTED", "agent_tools", toolName, undefined, after);
    throw new Failure(403, "Invalid confirmation token");
  }
  const { changes } = db
    .prepare(`
      UPDATE agent_tool_confirmations SET status = 'consumed', confirmed_at = :now, consumed_at = :now
      WHERE id = :confirmationId AND status = 'pending' AND expires_at > :now
    `)
    .run({ confirmationId, now });
  if (changes !== 1) throw notUsable();
  return {
    args: JSON.parse(unseal(held.args_json, confirmationToken)),
    requestedBy: { type: held.actor_type, id: held.actor_id },
  };
}

/** Among the arguments may be secrets, so only who has the token can read them. */
function seal(text: string, token: string): string {
  const cipher = createCipheriv(CIPHER, Buffer.from(token, "hex"), IV);
  return Buffer.concat([cipher.update(text), cipher.final(), cipher.getAuthTag()]).toString("base64");
}

function unseal(sealed: string, token: string): string {
  const bytes = Buffer.from(sealed, "base64");
  const decipher = createDecipheriv(CIPHER, Buffer.from(token, "hex"), IV).setAuthTag(bytes.subarray(-TAG_BYTES));
  return Buffer.concat([decipher.update(bytes.subarray(0, -TAG_BYTES)), decipher.final()]).toString();
}

const nowInSeconds = () => Math.floor(Date.now() / 1000);
