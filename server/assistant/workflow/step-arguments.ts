import { ownField, type UnknownRecord } from "../../../common/exact-record.ts";

/** What an argument can refer to. */
interface Sources {
  /** What was known before the first step. */
  context: UnknownRecord;
  /** What a step has answered; undefined for none. */
  outputOf: (stepId: string) => unknown;
}

const CONTEXT_PREFIX = "$input.";

/**
 * The arguments with their references followed: "$input.modelIds" stands for what the context holds under that name, and
 * "$step_0.models.0.id" for a part of what that step has answered. What isn't there is undefined.
 */
export function resolveArguments(args: UnknownRecord, sources: Sources): UnknownRecord {
  const resolve = (value: unknown) => (isReference(value) ? follow(value, sources) : value);
  const resolved = Object.entries(args).map(([name, value]) => [
    name,
    Array.isArray(value) ? value.map(resolve) : resolve(value),
  ]);
  return Object.fromEntries(resolved);
}

/** The step that an argument refers to, and the path into its answer; null for anything else. */
export function readStepReference(value: unknown): { stepId: string; path: string[] } | null {
  if (!isReference(value) || value.startsWith(CONTEXT_PREFIX)) return null;
  const [stepId = "", ...path] = value.slice(1).split(".");
  return { stepId, path };
}

function follow(reference: string, { context, outputOf }: Sources): unknown {
  const step = readStepReference(reference);
  if (!step) return ownField(context, reference.slice(CONTEXT_PREFIX.length));
  return step.path.reduce(memberOf, outputOf(step.stepId));
}

function memberOf(value: unknown, name: string): unknown {
  return typeof value === "object" && value !== null ? ownField(value as UnknownRecord, name) : undefined;
}

function isReference(value: unknown): value is string {
  return typeof value === "string" && value.startsWith("$");
}
