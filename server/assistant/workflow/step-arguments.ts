import { ownField, type UnknownRecord } from "../../../common/exact-record.ts";

/** What an argument can refer to. */
interface Sources {
  /** What was known before the first step. */
  context: UnknownRecord;
  /** What a step has answered; null or undefined for nothing. */
  outputOf: (stepId: string) => unknown;
}

/** Anything else that begins with a dollar sign is text, such as "$5 per piece". */
const REFERENCE = /^\$\p{L}[\p{L}\p{N}_-]*(\.[^.\s]+)*$/u;
const CONTEXT_PREFIX = "$input.";

/**
 * The arguments with their references followed: "$input.modelIds" stands for what the context holds under that name, and
 * "$step_0.models.0.id" for a part of what that step has answered. In a list, the members of a list that is referred to
 * take the place of the reference. Fails when a reference leads nowhere: the tool would take that for a value to write.
 */
export function resolveArguments(args: UnknownRecord, sources: Sources): UnknownRecord {
  return Object.fromEntries(Object.entries(args).map(([name, value]) => [name, resolveArgument(value, sources)]));
}

/** The steps that an argument refers to, in a list, too. */
export function listReferredSteps(value: unknown): string[] {
  return [value].flat().flatMap((part) => readStepReference(part)?.stepId ?? []);
}

/** The step that a value refers to, and the path into its answer; null for anything else. */
export function readStepReference(value: unknown): { stepId: string; path: string[] } | null {
  if (!isReference(value) || value.startsWith(CONTEXT_PREFIX)) return null;
  const [stepId = "", ...path] = value.slice(1).split(".");
  return { stepId, path };
}

function resolveArgument(value: unknown, sources: Sources): unknown {
  if (isReference(value)) return follow(value, sources);
  if (!Array.isArray(value)) return value;
  return value.flatMap((part) => (isReference(part) ? (follow(part, sources) ?? []) : [part]));
}

function follow(reference: string, { context, outputOf }: Sources): unknown {
  const step = readStepReference(reference);
  const value = step
    ? step.path.reduce(memberOf, outputOf(step.stepId) ?? undefined)
    : ownField(context, reference.slice(CONTEXT_PREFIX.length));
  if (value === undefined) throw new Error(`Nothing was found for "${reference}"`);
  return value;
}

function memberOf(value: unknown, name: string): unknown {
  return typeof value === "object" && value !== null ? ownField(value as UnknownRecord, name) : undefined;
}

function isReference(value: unknown): value is string {
  return typeof value === "string" && REFERENCE.test(value);
}
