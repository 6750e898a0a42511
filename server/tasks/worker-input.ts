/*
 * Turns unchecked request values into typed ones, or throws a Failure that callers can pass on.
 * The readers return the cleaned value, so callers have to go on with that and not with what they
 * passed in.
 */
import type { UnknownRecord } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";

const IDENTIFIER = /^[a-z0-9][a-z0-9_.:-]{0,95}$/i;

/**
 * The status 400 is also what codeFor in the enrollment service goes by to tell a bad request from
 * an inner failure.
 */
const refused = (message: string) => new Failure(400, message, { code: "invalid_worker_request" });
export const noCapabilities = () => refused("capabilities must contain at least one capability.");
export const capabilitiesNotListed = () => refused("capabilities must be a list.");
export const workerNotFound = () => new Failure(404, "Worker not found.", { code: "worker_not_found" });
export const leaseInvalid = () =>
  new Failure(409, "Task lease not found or token is invalid.", { code: "task_lease_invalid" });

/** The id of a worker, or the name of a capability. */
export function readIdentifier(value: unknown, label: "workerId" | "capability"): string {
  // Missing values become empty text, which the pattern refuses. Blanks around an id are dropped:
  // " w" is read as "w".
  const identifier = String(value ?? "").trim();
  if (IDENTIFIER.test(identifier)) return identifier;
  throw refused(`${label} must contain 1-96 safe identifier characters.`);
}

/** A whole number, which may come as text. */
export function readInteger(
  value: unknown,
  label: string,
  { min, max, usual }: { min: number; max: number; usual: number },
): number {
  // Only null and undefined get the usual value. "60" is read as 60, "1.5" is refused, and empty
  // text counts as 0.
  const number = Number(value ?? usual);
  if (Number.isInteger(number) && number >= min && number <= max) return number;
  throw refused(`${label} must be an integer between ${min} and ${max}.`);
}

export function readObject(value: unknown, refusal = "JSON fields must be objects."): UnknownRecord {
  if (typeof value === "object" && value !== null && !Array.isArray(value)) return value as UnknownRecord;
  throw refused(refusal);
}

/** A text for people to read; an empty one gives the usual text. */
export function readLabel(value: unknown, { maxLength, usual }: { maxLength: number; usual: string }): string {
  const label = String(value ?? "").trim();
  return label.slice(0, maxLength) || usual;
}
