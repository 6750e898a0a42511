import type { Database } from "better-sqlite3";
import { Failure } from "../../common/failure.ts";
import {
  type IssuedCredentials,
  WorkerCredentialError,
  type WorkerCredentialService,
} from "../access/worker-credential-service.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { readIdentifier } from "./worker-input.ts";
import { type Registration, storeWorker, type WorkerRecord } from "./worker-registry.ts";

const FAILURES = {
  worker_enrollment_invalid: "Worker enrollment request is invalid.",
  worker_enrollment_scope_invalid: "Worker enrollment scopes are invalid.",
  worker_enrollment_denied: "Worker enrollment was denied.",
  worker_enrollment_failed: "Worker enrollment failed.",
};
type FailureCode = keyof typeof FAILURES;

/** Carries nothing of the request, so that no token can leave with it. */
export class WorkerEnrollmentError extends Error {
  override readonly name = "WorkerEnrollmentError";
  readonly code: FailureCode;

  constructor(code: FailureCode, cause?: unknown) {
    super(FAILURES[code], { cause });
    this.code = code;
  }
}

interface Enrollment {
  /** What the worker registers with; nothing of it has been checked. */
  worker: Registration;
  tenantId: string;
  workspaceId: string;
  scopes: readonly string[];
}

export type WorkerEnrollmentService = ReturnType<typeof createWorkerEnrollmentService>;

/** Takes in workers from outside: each is there with its credentials, or not at all. */
export function createWorkerEnrollmentService({
  db,
  emitEvent,
  workerCredentialService,
}: {
  db: Database;
  emitEvent: EmitEvent;
  workerCredentialService: Pick<WorkerCredentialService, "issueCredentials">;
}) {
  return Object.freeze({ enrollWorker });

  function enrollWorker(enrollment: Enrollment): { worker: WorkerRecord; credentials: IssuedCredentials } {
    const { worker, credentials, announce } = attempt(() => db.transaction(() => enroll(enrollment)).immediate());
    try {
      announce();
    } catch {
      // The worker is enrolled all the same, and this answer is the only one with its tokens.
    }
    return { worker, credentials };
  }

  function enroll({ worker: registration, tenantId, workspaceId, scopes }: Enrollment) {
    const workerId = readIdentifier(registration.workerId, "workerId");
    // Whoever calls with another spelling of its id than the one that is stored would never be let in.
    if (workerId !== registration.workerId) throw new WorkerEnrollmentError("worker_enrollment_invalid");
    if (isKnown(db, workerId)) throw new WorkerEnrollmentError("worker_enrollment_denied");
    const stored = storeWorker({ db, emitEvent }, registration);
    const context = { workerId, tenantId, workspaceId };
    db.prepare(`
      UPDATE worker_registry SET tenantId = @tenantId, workspaceId = @workspaceId WHERE worker_id = @workerId
    `).run(context);
    return { ...stored, credentials: workerCredentialService.issueCredentials({ context, scopes }) };
  }
}

function attempt<Result>(enroll: () => Result): Result {
  try {
    return enroll();
  } catch (error) {
    throw error instanceof WorkerEnrollmentError ? error : new WorkerEnrollmentError(codeFor(error), error);
  }
}

function codeFor(error: unknown): FailureCode {
  if (error instanceof WorkerCredentialError) {
    if (error.code === "invalid_scope") return "worker_enrollment_scope_invalid";
    if (error.code === "invalid_context") return "worker_enrollment_invalid";
  }
  const isRefused = error instanceof Failure && error.statusCode === 400;
  return isRefused ? "worker_enrollment_invalid" : "worker_enrollment_failed";
}

function isKnown(db: Database, workerId: string): boolean {
  return db.prepare("SELECT 1 FROM worker_registry WHERE worker_id = ?").get(workerId) !== undefined;
}
