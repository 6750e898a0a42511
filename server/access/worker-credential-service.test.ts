import type { Database } from "better-sqlite3";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import { createWorkerCredentialService, type WorkerCredentialService } from "./worker-credential-service.ts";

let db: Database;
let service: WorkerCredentialService;
const context = { workerId: "w", tenantId: "local", workspaceId: "default" };
const scopes = ["workers.renew", "workers.lease", "workers.lease"];
const MINUTE_MS = 60_000;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"] });
  db = openTestLibrary();
  for (const id of ["w", "other"]) {
    db.prepare(`
      INSERT INTO worker_registry (worker_id, name, registered_at, updated_at, last_heartbeat) VALUES (?, '', '', '', '')
    `).run(id);
  }
  service = createWorkerCredentialService({ db });
});
afterEach(() => void vi.useRealTimers());

const failure = (code: string) => expect.objectContaining({ name: "WorkerCredentialError", code });

test("a worker gets two tokens, of which the library keeps nothing but digests", () => {
  const issued = service.issueCredentials({ context, scopes });
  expect(issued).toMatchObject({ tokenType: "Bearer", scopes: ["workers.lease", "workers.renew"], ...context });
  expect(issued.access.token).toMatch(/^qzwa_[\w-]{43}$/);
  expect(issued.refresh.token).toMatch(/^qzwr_[\w-]{43}$/);
  const stored = JSON.stringify(db.prepare("SELECT * FROM worker_credentials").all());
  for (const { token } of [issued.access, issued.refresh]) expect(stored).not.toContain(token.slice(5));
});

test("tokens are made only for enrolled workers, and only to work with", () => {
  const issue = (changes: object) => () => service.issueCredentials({ context, scopes, ...changes });
  expect(issue({ context: { ...context, workspaceId: "x" } })).toThrow(failure("worker_not_found"));
  expect(issue({ context: { ...context, tenantId: " " } })).toThrow(failure("invalid_context"));
  for (const wrong of [[], ["workers.lease", "tasks.read"]]) {
    expect(issue({ scopes: wrong })).toThrow(failure("invalid_scope"));
  }
});

test("an access token is known again until it expires or is revoked", () => {
  const { access, refresh } = service.issueCredentials({ context, scopes });
  const show = (token: string, more: object = {}) => service.authenticateAccessToken({ token, ...more });
  expect(show(access.token, { requiredScopes: ["workers.lease"], context })).toMatchObject({
    ...context,
    credentialId: access.credentialId,
    scopes: ["workers.lease", "workers.renew"],
  });
  expect(() => show(refresh.token)).toThrow(failure("credential_invalid"));
  expect(() => show(`${access.token}x`)).toThrow(failure("credential_invalid"));
  expect(() => show(access.token, { context: { ...context, workerId: "other" } })).toThrow(
    failure("credential_invalid"),
  );
  expect(() => show(access.token, { requiredScopes: ["workers.report"] })).toThrow(
    failure("credential_scope_forbidden"),
  );

  vi.advanceTimersByTime(15 * MINUTE_MS - 1);
  show(access.token);
  vi.advanceTimersByTime(1);
  expect(() => show(access.token)).toThrow(failure("credential_expired"));
  const { revokedAt } = service.revokeCredential({ credentialId: access.credentialId, context });
  vi.advanceTimersByTime(1);
  const again = service.revokeCredential({ credentialId: access.credentialId, context, reason: "again" });
  expect(again.revokedAt).toBe(revokedAt);
  expect(() => show(access.token)).toThrow(failure("credential_revoked"));
});

test("a refresh token works once; shown again, it ends its successor, too", () => {
  const { refresh } = service.issueCredentials({ context, scopes });
  const rotate = (refreshToken: string, workerId = "w") =>
    service.rotateRefreshToken({ refreshToken, context: { ...context, workerId } });
  expect(() => rotate(refresh.token, "other")).toThrow(failure("credential_invalid"));
  const next = rotate(refresh.token);
  expect(next.scopes).toEqual(["workers.lease", "workers.renew"]);

  expect(() => rotate(refresh.token)).toThrow(failure("refresh_replayed"));
  expect(() => rotate(next.refresh.token)).toThrow(failure("refresh_replayed"));
  service.authenticateAccessToken({ token: next.access.token });
});

test("a refresh token expires after 30 days", () => {
  const { refresh } = service.issueCredentials({ context, scopes });
  vi.advanceTimersByTime(30 * 24 * 60 * MINUTE_MS);
  expect(() => service.rotateRefreshToken({ refreshToken: refresh.token, context })).toThrow(
    failure("credential_expired"),
  );
});
