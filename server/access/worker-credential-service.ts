import { createHash, randomBytes, randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import { parseArr } from "../db/asset-record.ts";
import { SCOPES, type Scope } from "./scopes.ts";

/** An access token is sent with every call; the refresh token is kept, and gets a new pair when the first has expired. */
type TokenType = "access" | "refresh";

/** A worker, and where it was enrolled. */
interface WorkerContext {
  workerId: string;
  tenantId: string;
  workspaceId: string;
}

/** The only time that the tokens are shown: the library keeps digests. */
export interface IssuedCredentials extends WorkerContext {
  tokenType: "Bearer";
  scopes: readonly Scope[];
  access: IssuedToken;
  refresh: IssuedToken;
}

interface IssuedToken {
  credentialId: string;
  token: string;
  expiresAt: string;
}

/** What a token stands for. */
interface WorkerCredential extends WorkerContext {
  credentialId: string;
  scopes: readonly Scope[];
  issuedAt: string;
  expiresAt: string;
}

interface CredentialRow extends WorkerContext {
  credential_id: string;
  token_type: TokenType;
  scopes_json: string;
  issued_at: string;
  expires_at: string;
  revoked_at: string | null;
  refresh_family_id: string | null;
  rotation_counter: number;
}

const WORKER_ACCESS_TOKEN_TTL_MS = 15 * 60_000;
const WORKER_REFRESH_TOKEN_TTL_MS = 30 * 86_400_000;
const WORKER_CREDENTIAL_SCOPES: readonly Scope[] = [
  SCOPES.WORKERS_REGISTER,
  SCOPES.WORKERS_LEASE,
  SCOPES.WORKERS_RENEW,
  SCOPES.WORKERS_REPORT,
];

const TOKENS: Record<TokenType, { prefix: string; idPrefix: string; lifeMs: number }> = {
  access: { prefix: "qzwa_", idPrefix: "wca_", lifeMs: WORKER_ACCESS_TOKEN_TTL_MS },
  refresh: { prefix: "qzwr_", idPrefix: "wcr_", lifeMs: WORKER_REFRESH_TOKEN_TTL_MS },
};
const MAX_NAME_LENGTH = 256;
const MAX_REASON_LENGTH = 128;

const FAILURES = {
  invalid_context: "A complete trusted worker context is required.",
  invalid_scope: "Worker credential scopes are invalid.",
  worker_not_found: "Worker credential operation was denied.",
  credential_invalid: "Worker credential is invalid.",
  credential_expired: "Worker credential has expired.",
  credential_revoked: "Worker credential has been revoked.",
  credential_scope_forbidden: "Worker credential does not grant the required scope.",
  refresh_replayed: "Refresh credential replay was detected.",
  operation_failed: "Worker credential operation failed.",
};

export class WorkerCredentialError extends Error {
  override readonly name = "WorkerCredentialError";
  readonly code: keyof typeof FAILURES;

  constructor(code: keyof typeof FAILURES, cause?: unknown) {
    super(FAILURES[code], { cause });
    this.code = code;
  }
}

export type WorkerCredentialService = ReturnType<typeof createWorkerCredentialService>;

/** Gives enrolled workers the tokens with which they prove themselves, and knows these again. */
export function createWorkerCredentialService({ db }: { db: Database }) {
  return Object.freeze({ issueCredentials, authenticateAccessToken, rotateRefreshToken, revokeCredential });

  function issueCredentials({ context, scopes }: { context: WorkerContext; scopes: readonly string[] }) {
    const worker = readContext(context);
    const granted = readScopes(scopes);
    if (granted.length === 0) throw new WorkerCredentialError("invalid_scope");
    if (!isEnrolled(db, worker)) throw new WorkerCredentialError("worker_not_found");
    return storing(db, () => storePair(db, worker, granted, { familyId: `wcf_${randomUUID()}`, rotation: 0 }));
  }

  /** With a context, the token must be that very worker's. */
  function authenticateAccessToken({
    token,
    requiredScopes = [],
    context,
  }: {
    token: string;
    requiredScopes?: readonly string[];
    context?: WorkerContext;
  }): WorkerCredential {
    const expected = context && readContext(context);
    const required = readScopes(requiredScopes);
    const credential = requireToken(db, "access", token, expected);
    if (credential.revoked_at) throw new WorkerCredentialError("credential_revoked");
    const now = requireUnexpired(credential);
    const scopes = parseArr<Scope>(credential.scopes_json);
    if (!required.every((scope) => scopes.includes(scope))) {
      throw new WorkerCredentialError("credential_scope_forbidden");
    }
    const { credential_id: credentialId, workerId, tenantId, workspaceId, issued_at, expires_at } = credential;
    db.prepare("UPDATE worker_credentials SET last_used_at = ? WHERE credential_id = ?").run(now, credentialId);
    return { credentialId, workerId, tenantId, workspaceId, scopes, issuedAt: issued_at, expiresAt: expires_at };
  }

  /**
   * Exchanges a refresh token for a new pair. One that comes a second time has been stolen, and nobody can tell whether the
   * thief came first. So its successor ends, too.
   */
  function rotateRefreshToken({ refreshToken, context }: { refreshToken: string; context: WorkerContext }) {
    const worker = readContext(context);
    const issued = storing(db, () => {
      const old = requireToken(db, "refresh", refreshToken, worker);
      if (old.revoked_at) {
        revokeFamily(db, old);
        return null;
      }
      const now = requireUnexpired(old);
      const generation = { familyId: old.refresh_family_id!, rotation: old.rotation_counter + 1 };
      const pair = storePair(db, worker, parseArr<Scope>(old.scopes_json), generation);
      db.prepare(`
        UPDATE worker_credentials SET revoked_at = ?, revoke_reason = 'rotated', replaced_by_credential_id = ?
        WHERE credential_id = ?
      `).run(now, pair.refresh.credentialId, old.credential_id);
      return pair;
    });
    if (!issued) throw new WorkerCredentialError("refresh_replayed");
    return issued;
  }

  /** The first time and reason stay. The other token of the pair keeps working. */
  function revokeCredential({
    credentialId,
    context,
    reason = "revoked",
  }: {
    credentialId: string;
    context: WorkerContext;
    reason?: string;
  }) {
    const worker = readContext(context);
    const id = readName(credentialId);
    const why = readName(reason, MAX_REASON_LENGTH);
    const credential = findCredential(db, "credential_id", id);
    if (!credential || !isOf(worker, credential)) throw new WorkerCredentialError("credential_invalid");
    const revokedAt = credential.revoked_at ?? new Date().toISOString();
    storing(db, () =>
      db
        .prepare(`
          UPDATE worker_credentials SET revoked_at = ?, revoke_reason = ?
          WHERE credential_id = ? AND revoked_at IS NULL
        `)
        .run(revokedAt, why, id),
    );
    return { credentialId: id, revoked: true, revokedAt };
  }
}

/** One change, whole or not at all. What the database says of a failure stays here. */
function storing<Result>(db: Database, change: () => Result): Result {
  try {
    return db.transaction(change).immediate();
  } catch (error) {
    throw error instanceof WorkerCredentialError ? error : new WorkerCredentialError("operation_failed", error);
  }
}

function storePair(
  db: Database,
  worker: WorkerContext,
  scopes: readonly Scope[],
  { familyId, rotation }: { familyId: string; rotation: number },
): IssuedCredentials {
  const now = Date.now();
  const insert = db.prepare(`
    INSERT INTO worker_credentials (
      credential_id, worker_id, token_type, token_hash, scopes_json, issued_at, expires_at, refresh_family_id,
      rotation_counter
    ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
  `);
  const issue = (type: TokenType, ...generation: [familyId: string | null, rotation: number]): IssuedToken => {
    const { prefix, idPrefix, lifeMs } = TOKENS[type];
    const credentialId = idPrefix + randomUUID();
    const token = prefix + randomBytes(32).toString("base64url");
    const [issuedAt, expiresAt] = [now, now + lifeMs].map((moment) => new Date(moment).toISOString());
    const { workerId } = worker;
    insert.run(credentialId, workerId, type, digest(token), JSON.stringify(scopes), issuedAt, expiresAt, ...generation);
    return { credentialId, token, expiresAt: expiresAt! };
  };
  const access = issue("access", null, 0);
  const refresh = issue("refresh", familyId, rotation);
  return { tokenType: "Bearer", scopes, access, refresh, ...worker };
}

function requireToken(db: Database, type: TokenType, token: unknown, owner?: WorkerContext): CredentialRow {
  const credential = typeof token === "string" ? findCredential(db, "token_hash", digest(token)) : undefined;
  if (credential?.token_type !== type || (owner && !isOf(owner, credential))) {
    throw new WorkerCredentialError("credential_invalid");
  }
  return credential;
}

/** Answers the present moment. */
function requireUnexpired({ expires_at }: CredentialRow): string {
  const now = new Date().toISOString();
  if (expires_at <= now) throw new WorkerCredentialError("credential_expired");
  return now;
}

function findCredential(db: Database, key: "credential_id" | "token_hash", value: string): CredentialRow | undefined {
  return db
    .prepare<[string], CredentialRow>(`
      SELECT worker_credentials.*, worker_id AS workerId, tenantId, workspaceId
      FROM worker_credentials JOIN worker_registry USING (worker_id)
      WHERE ${key} = ?
    `)
    .get(value);
}

function revokeFamily(db: Database, { workerId, refresh_family_id }: CredentialRow): void {
  db.prepare(`
    UPDATE worker_credentials SET revoked_at = ?, revoke_reason = 'refresh-replay-detected'
    WHERE worker_id = ? AND refresh_family_id = ? AND token_type = 'refresh' AND revoked_at IS NULL
  `).run(new Date().toISOString(), workerId, refresh_family_id);
}

function isEnrolled(db: Database, worker: WorkerContext): boolean {
  const registration = db.prepare<[WorkerContext], 1>(`
    SELECT 1 FROM worker_registry
    WHERE worker_id = @workerId AND tenantId = @tenantId AND workspaceId = @workspaceId
  `);
  return registration.get(worker) !== undefined;
}

function isOf(worker: WorkerContext, other: WorkerContext): boolean {
  return (["workerId", "tenantId", "workspaceId"] as const).every((name) => worker[name] === other[name]);
}

function readContext({ workerId, tenantId, workspaceId }: WorkerContext): WorkerContext {
  return { workerId: readName(workerId), tenantId: readName(tenantId), workspaceId: readName(workspaceId) };
}

function readName(value: unknown, maxLength = MAX_NAME_LENGTH): string {
  const name = typeof value === "string" ? value.trim() : "";
  if (name === "" || name.length > maxLength) throw new WorkerCredentialError("invalid_context");
  return name;
}

function readScopes(scopes: readonly string[]): readonly Scope[] {
  const known = WORKER_CREDENTIAL_SCOPES.filter((scope) => scopes.includes(scope));
  if (scopes.some((scope) => !known.includes(scope as Scope))) throw new WorkerCredentialError("invalid_scope");
  return known.sort();
}

/** Tokens are random, so nobody can look for one by its digest, and comparing digests tells nothing of the token. */
function digest(token: string): string {
  return createHash("sha256").update(token).digest("hex");
}
