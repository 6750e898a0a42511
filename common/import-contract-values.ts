import { Failure } from "./failure.ts";
import { percentDecoded } from "./percent-decoding.ts";

export const importContractError = (detail: string) => new Failure(400, `Invalid import contract: ${detail}`);

const MAX_IDENTIFIER = 160;
const MAX_DISPLAY_TEXT = 240;
const MAX_DIAGNOSTIC = 2_000;
const MAX_SOURCE_REFERENCE = 512;

/** What tells that a text carries a path, an address, a credential or file bytes. */
const EXECUTION_DATA = [
  /(?:^|[\s"'(])(?:[a-z]:[\\/]|\\\\|\/(?:users|home|private|tmp|var)\/)/i,
  /[a-z][a-z0-9+.-]*:\/\/\S/i,
  /(?:token|cookie|authorization|signature|apikey|api_key|api-key)\s*[:=]/i,
  /data:[^;,\s]+;base64,/i,
  /(?:^|\s)[a-z0-9+/]{512,}={0,2}(?=\s|$)/i,
];
const ABSOLUTE_SOURCE = /^(?:[a-z]:[\\/]|\\\\|\/|[a-z][a-z0-9+.-]*:\/\/)/i;
const SOURCE_CREDENTIAL = /(?:token|cookie|authorization|signature|sig|apikey|api_key|api-key)\s*[:=]/i;
/** Behind "-" or "_" only a long run of letters and digits counts: "api-key-ring" and "Lamp design" tell nothing. */
const CREDENTIAL = /(?:token|cookie|authorization|signature|sig|api[_-]?key)(?:\s*[:=]|[-_][a-z0-9]{12})/i;
/** A part of an address's path that announces a key. "dragon-token" is none: that is a thing to print. */
const CREDENTIAL_SEGMENT =
  /^(?:(?:access|auth|csrf|id|refresh|session)[_-]?)?(?:token|cookie|authorization|signature|sig|api[_-]?key)$/i;

export function containsExecutionData(text: string): boolean {
  return EXECUTION_DATA.some((pattern) => pattern.test(text));
}

/** Whether a name, such as that of a file, holds what lets somebody in. */
export function containsCredential(text: string): boolean {
  return CREDENTIAL.test(text);
}

/** The same of an address's path. */
export function pathHoldsCredential(path: string): boolean {
  const plainPath = percentDecoded(path) ?? path;
  return containsCredential(plainPath) || plainPath.split("/").some((segment) => CREDENTIAL_SEGMENT.test(segment));
}

export function trimmed(value: unknown): string {
  return value === undefined || value === null ? "" : String(value).trim();
}

/** An optional identifier: null when empty, cut to its length, refused when it carries execution data. */
export function opaqueIdentifier(value: unknown, label: string): string | null {
  const text = trimmed(value).slice(0, MAX_IDENTIFIER);
  if (containsExecutionData(text)) throw importContractError(`${label} must be an opaque, non-sensitive identifier.`);
  return text || null;
}

export function requiredIdentifier(value: unknown, label: string): string {
  const text = opaqueIdentifier(value, label);
  if (text === null) throw importContractError(`${label} is required.`);
  return text;
}

export function safeDisplayText(value: unknown, fallback: string): string {
  return safeText(value, MAX_DISPLAY_TEXT) ?? fallback;
}

export function safeDiagnostic<Fallback extends string | null>(value: unknown, fallback: Fallback): string | Fallback;
export function safeDiagnostic(value: unknown): string | null;
export function safeDiagnostic(value: unknown, fallback: string | null = null): string | null {
  return safeText(value, MAX_DIAGNOSTIC) ?? fallback;
}

/** A handle that names a source without telling where it lies. */
export function sourceReference(value: unknown, label: string): string | null {
  const text = trimmed(value).slice(0, MAX_SOURCE_REFERENCE);
  if (ABSOLUTE_SOURCE.test(text)) throw importContractError(`${label} must be an opaque, non-sensitive reference.`);
  if (SOURCE_CREDENTIAL.test(text)) throw importContractError(`${label} must not contain credentials.`);
  return text || null;
}

export function memberOf<Member extends string>(
  members: readonly Member[],
  value: unknown,
  label: string,
  fallback?: Member,
): Member {
  const text = trimmed(value);
  if (!text && fallback !== undefined) return fallback;
  const member = members.find((candidate) => candidate === text);
  if (member === undefined) throw importContractError(`${label} must be one of: ${members.join(", ")}.`);
  return member;
}

export function count(value: unknown, label: string, fallback: number): number {
  if (value === undefined || value === null || value === "") return fallback;
  const number = Number(value);
  if (!Number.isInteger(number) || number < 0) throw importContractError(`${label} must be a non-negative integer.`);
  return number;
}

function safeText(value: unknown, maximum: number): string | null {
  const text = trimmed(value).slice(0, maximum);
  return text && !containsExecutionData(text) ? text : null;
}
