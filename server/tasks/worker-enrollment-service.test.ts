/*
 * Checks on a fresh test library that enrollment leaves a worker with working credentials, or
 * leaves nothing at all. The event listener notes whether a transaction was open and then throws,
 * so the success case also shows that a failing listener does not spoil an enrollment.
 */
import type { Database } from "better-sqlite3";
import { beforeEach, expect, test } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import { createWorkerCredentialService } from "../access/worker-credential-service.ts";
import { createWorkerEnrollmentService, type WorkerEnrollmentService } from "./worker-enrollment-service.ts";

let db: Database;
let events: [type: string, wasInTransaction: boolean][];
let service: WorkerEnrollmentService;
const workerCredentialService = () => createWorkerCredentialService({ db });

beforeEach(() => {
  db = openTestLibrary();
  events = [];
  service = createWorkerEnrollmentService({
    db,
    emitEvent: (type) => {
      events.push([type, db.inTransaction]);
      throw new Error("nobody listens");
    },
    workerCredentialService: workerCredentialService(),
  });
});

/**
 * The smallest enrollment that is accepted. Each refusal replaces whole top-level fields of it, so
 * a changed worker has to bring its own capabilities.
 */
const enrollment = {
  worker: { workerId: "w", capabilities: [{ capability: "a" }] },
  tenantId: "t",
  workspaceId: "s",
  scopes: ["workers.lease"],
};

test("an enrolled worker is announced once it is there with its credentials", () => {
  const { worker, credentials } = service.enrollWorker(enrollment);
  expect(worker.capabilities).toHaveLength(1);
  expect(credentials).toMatchObject({ workerId: "w", tenantId: "t", workspaceId: "s" });
  const { token } = credentials.access;
  expect(workerCredentialService().authenticateAccessToken({ token })).toMatchObject({ workspaceId: "s" });
  // The false says that the transaction was over when the event went out.
  expect(events).toEqual([["worker.registered", false]]);
  expect(() => service.enrollWorker(enrollment)).toThrow(expect.objectContaining({ code: "worker_enrollment_denied" }));
});

/**
 * The cases fail at different depths. The blank and the missing capabilities are refused before
 * any row is written, whereas the repeated capability and the wrong scope fail after the worker's
 * row is in, so they show that the transaction is undone.
 */
const refusals: [what: string, changes: object, code: string][] = [
  ["an id with a blank before it", { worker: { ...enrollment.worker, workerId: " w" } }, "worker_enrollment_invalid"],
  ["no capabilities", { worker: { workerId: "w" } }, "worker_enrollment_invalid"],
  [
    "a capability named twice",
    { worker: { workerId: "w", capabilities: [{ capability: "a" }, { capability: "a" }] } },
    "worker_enrollment_failed",
  ],
  ["no workspace", { workspaceId: "" }, "worker_enrollment_invalid"],
  ["a scope that no worker has", { scopes: ["tasks.read"] }, "worker_enrollment_scope_invalid"],
];
for (const [what, changes, code] of refusals) {
  test(`with ${what} nothing of a worker is kept`, () => {
    expect(() => service.enrollWorker({ ...enrollment, ...changes })).toThrow(expect.objectContaining({ code }));
    for (const table of ["worker_registry", "capability_registry", "worker_credentials"]) {
      expect(db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get(), table).toBe(0);
    }
    expect(events).toEqual([]);
  });
}
