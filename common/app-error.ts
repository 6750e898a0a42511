/*
 * Turns whatever was thrown into an HTTP status and a response body. serializeAppError first has
 * toAppError bring the value into an AppError, then lets its expose flag decide whether message
 * and details go out or a fixed text replaces them. A converted error is kept as cause, which is
 * not copied into the body.
 */
import { Failure } from "./failure.ts";

export const API_V1 = Object.freeze({ contractVersion: "plivora.api.v1", basePath: "/api/v1" });
export const ERROR_CONTRACT_V1 = "plivora.error.v1";

const HIDDEN_MESSAGE = "Internal server error";

interface AppErrorOptions {
  code?: string | null;
  message?: string;
  status?: number;
  details?: unknown;
  cause?: unknown;
  /** Whether message and details may reach the caller; by default only those of statuses below 500 do. */
  expose?: boolean;
}

export interface ErrorEnvelope {
  contractVersion: string;
  error: { code: string; message: string; details?: unknown };
  requestId?: string;
}

/** A failure of the versioned API, with everything that its answer needs. */
export class AppError extends Error {
  override readonly name = "AppError";
  readonly code: string;
  readonly status: number;
  readonly details?: unknown;
  readonly expose: boolean;

  constructor({ code, message, status = 500, details, cause, expose }: AppErrorOptions = {}) {
    super(message, cause === undefined ? undefined : { cause });
    this.code = code || "internal_error";
    // A NaN status becomes 500; since NaN < 500 is false, such a failure is hidden by default as
    // well.
    this.status = Number.isInteger(status) ? status : 500;
    if (details !== undefined) this.details = details;
    this.expose = expose ?? status < 500;
  }
}

export function toAppError(error: unknown): AppError {
  if (error instanceof AppError) return error;
  if (error instanceof Failure) {
    // The code has its own place in the answer, so only the other members become details: { code:
    // "busy", path: "x" } leaves { path: "x" }, and a code alone leaves none.
    const { code, ...others } = error.members;
    const details = Object.keys(others).length > 0 ? others : undefined;
    return new AppError({ code, message: error.message, status: error.statusCode, details, cause: error });
  }
  return new AppError({ code: "internal_error", message: HIDDEN_MESSAGE, status: 500, expose: false, cause: error });
}

/** The status and the body with which the versioned API answers a failure. */
export function serializeAppError(error: unknown, { requestId }: { requestId?: string } = {}) {
  const { code, message, status, details, expose } = toAppError(error);
  const body: ErrorEnvelope = {
    contractVersion: ERROR_CONTRACT_V1,
    error: { code, message: expose ? message : HIDDEN_MESSAGE },
  };
  if (requestId) body.requestId = requestId;
  // Null counts as details and is sent; only undefined leaves the key out.
  if (expose && details !== undefined) body.error.details = details;
  return { status, body };
}

export function createApiDescriptor() {
  return {
    contractVersion: API_V1.contractVersion,
    version: "v1",
    status: "available",
    links: { openapi: `${API_V1.basePath}/openapi.json` },
  };
}
