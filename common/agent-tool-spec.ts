import { isPlainRecord, recordOrEmpty, type UnknownRecord } from "./exact-record.ts";
import { Failure } from "./failure.ts";
import { trimmed } from "./import-contract-values.ts";
import { problemUnless } from "./problem-unless.ts";

export const TOOL_SPEC_VERSION = 1;
export const TOOL_EFFECTS = Object.freeze(["pure", "asset-read", "asset-write", "network", "physical"] as const);
export const TOOL_IDEMPOTENCY = Object.freeze(["required", "supported", "none"] as const);
/**
 * From reading (L0) through new things (L1) and changes that can be taken back (L2) to what deletes, overwrites, prints
 * or leaves this computer (L3).
 */
export const TOOL_RISK_LEVELS = Object.freeze(["L0", "L1", "L2", "L3"] as const);
export const TOOL_RETRY_BACKOFFS = Object.freeze(["fixed", "exponential"] as const);

type ToolEffect = (typeof TOOL_EFFECTS)[number];
type ToolIdempotency = (typeof TOOL_IDEMPOTENCY)[number];
export type ToolRiskLevel = (typeof TOOL_RISK_LEVELS)[number];

/** What the assistant knows of a tool. It is stored as JSON, with its members in this order. */
export interface ToolSpec {
  specVersion: typeof TOOL_SPEC_VERSION;
  /** For a plug-in's tool with the plug-in before it: "tidier:sort". */
  name: string;
  description: string;
  /** A JSON schema of the arguments. */
  parameters: UnknownRecord;
  /** A JSON schema of the result. */
  outputSchema: UnknownRecord | null;
  effect: ToolEffect;
  riskLevel: ToolRiskLevel;
  idempotency: ToolIdempotency;
  retryPolicy: { maxAttempts: number; backoff: (typeof TOOL_RETRY_BACKOFFS)[number]; backoffMs: number };
  assetScope: unknown;
  pluginId?: string;
  /** The name that the plug-in itself gives the tool. */
  originalName?: string;
}

interface ToolSpecOptions {
  /** Makes the tool one of this plug-in. */
  pluginId?: string;
  /** Whether the description must come with the function that does the work. */
  requireHandler?: boolean;
}

/** The server's own tools. Nobody keeps another list of their risks. */
export const BUILTIN_TOOL_RISK: Readonly<Record<string, ToolRiskLevel>> = Object.freeze({
  search_models: "L0",
  get_model: "L0",
  get_stats: "L0",
  find_duplicates: "L0",
  list_collections: "L0",
  "asset.type.detect": "L0",
  "asset.relations.list": "L0",
  "asset.inbox.list": "L0",
  create_model: "L1",
  "asset.analyze": "L1",
  "asset.preview": "L1",
  update_model: "L2",
  "asset.relations.add": "L2",
  "asset.inbox.archive": "L2",
  "asset.inbox.ignore": "L2",
  "asset.product.upsert_metadata": "L2",
  "asset.product.create_package": "L2",
  "asset.product.set_cover_from_file": "L2",
  delete_model: "L3",
});

const LEAST_RISK: Record<ToolEffect, ToolRiskLevel> = {
  pure: "L0",
  "asset-read": "L0",
  "asset-write": "L2",
  network: "L3",
  physical: "L3",
};

const TOOL_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;
const NAMESPACE = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/;
const MAX_ATTEMPTS = 5;
const MAX_BACKOFF_MS = 60_000;

/** The level below which a tool with this effect can't be. */
export function defaultRiskForEffect(effect: unknown): ToolRiskLevel {
  return isOneOf(TOOL_EFFECTS, effect) ? LEAST_RISK[effect] : "L2";
}

/** The level that counts, whatever a stored description says of itself. */
export function effectiveRiskLevel(effect: unknown, riskLevel: unknown): ToolRiskLevel {
  const least = defaultRiskForEffect(effect);
  return isOneOf(TOOL_RISK_LEVELS, riskLevel) && riskLevel > least ? riskLevel : least;
}

/** A tool's name with its plug-in before it, so that plug-ins can't take each other's names. */
export function scopeToolName(pluginId: unknown, localName: unknown): string {
  const id = trimmed(pluginId);
  const name = trimmed(localName);
  if (!NAMESPACE.test(id)) throw new Failure(400, `Invalid plugin id for tool namespace: ${id}`);
  if (!TOOL_NAME.test(name)) throw new Failure(400, `Invalid tool name: ${name}`);
  return `${id}:${name}`;
}

/** Which of its own tools a plug-in means, with or without itself before the name. Others' tools are refused. */
export function normalizePluginToolReference(pluginId: unknown, toolName: unknown) {
  const id = trimmed(pluginId);
  const reference = trimmed(toolName);
  const isScoped = reference.startsWith(`${id}:`);
  if (!isScoped && reference.includes(":")) {
    throw new Failure(400, `Tool namespace does not belong to plugin "${id}": ${reference}`);
  }
  const localName = isScoped ? reference.slice(id.length + 1) : reference;
  return { pluginId: id, localName, scopedName: scopeToolName(id, localName) };
}

/** Everything that is wrong with the description of a tool. */
export function validateToolSpec(raw: unknown, { requireHandler = false }: ToolSpecOptions = {}): string[] {
  const { description, effect, riskLevel, idempotency, parameters, outputSchema, retryPolicy, handler, ...tool } =
    recordOrEmpty(raw);
  const name = nameOf(tool);
  const about = `tool[${name || "?"}]`;
  return [
    ...nameProblems(name),
    ...problemUnless(typeof description === "string" && description.trim() !== "", `${about}.description is required`),
    ...choiceProblems(`${about}.effect`, TOOL_EFFECTS, effect),
    ...riskProblems(about, effect ?? "asset-write", riskLevel),
    ...choiceProblems(`${about}.idempotency`, TOOL_IDEMPOTENCY, idempotency),
    ...problemUnless(isRecordOrAbsent(parameters), `${about}.parameters must be a JSON Schema object`),
    ...problemUnless(isRecordOrAbsent(outputSchema), `${about}.outputSchema must be a JSON Schema object`),
    ...retryProblems(`${about}.retryPolicy`, retryPolicy ?? {}),
    ...problemUnless(
      !requireHandler || typeof handler === "function",
      `${about}.handler is required for runtime registration`,
    ),
  ];
}

/** The description as it is stored: complete, and without its handler. */
export function normalizeToolSpec(raw: unknown, { pluginId, requireHandler }: ToolSpecOptions = {}): ToolSpec {
  const problems = validateToolSpec(raw, { requireHandler });
  if (problems.length > 0) throw new Failure(400, `Invalid ToolSpec: ${problems.join("; ")}`);
  const tool = raw as Partial<ToolSpec> & { name: string; description: string };
  const name = tool.name.trim();
  const effect = tool.effect ?? "asset-write";
  const { maxAttempts, backoff, backoffMs } = tool.retryPolicy ?? {};
  const spec: ToolSpec = {
    specVersion: TOOL_SPEC_VERSION,
    name,
    description: tool.description.trim(),
    parameters: copyOf(tool.parameters ?? { type: "object", properties: {}, additionalProperties: true }),
    outputSchema: copyOf(tool.outputSchema ?? null),
    effect,
    riskLevel: tool.riskLevel ?? defaultRiskForEffect(effect),
    idempotency: tool.idempotency ?? "none",
    retryPolicy: { maxAttempts: maxAttempts ?? 1, backoff: backoff ?? "fixed", backoffMs: backoffMs ?? 0 },
    assetScope: copyOf(tool.assetScope ?? { mode: "none" }),
  };
  if (pluginId === undefined) return spec;
  return { ...spec, name: scopeToolName(pluginId, name), pluginId, originalName: name };
}

function nameProblems(name: string): string[] {
  if (!name) return ["tool.name is required"];
  return problemUnless(TOOL_NAME.test(name), `tool.name must match ${TOOL_NAME}`);
}

function riskProblems(about: string, effect: unknown, riskLevel: unknown): string[] {
  const problems = choiceProblems(`${about}.riskLevel`, TOOL_RISK_LEVELS, riskLevel);
  if (problems.length > 0 || !isOneOf(TOOL_EFFECTS, effect)) return problems;
  const least = defaultRiskForEffect(effect);
  return problemUnless(
    effectiveRiskLevel(effect, riskLevel) === (riskLevel ?? least),
    `${about}.riskLevel cannot be lower than ${least} for effect ${effect}`,
  );
}

function retryProblems(about: string, policy: unknown): string[] {
  if (!isPlainRecord(policy)) return [`${about} must be an object`];
  const { maxAttempts, backoff, backoffMs } = policy;
  return [
    ...integerProblems(`${about}.maxAttempts`, maxAttempts, 1, MAX_ATTEMPTS),
    ...choiceProblems(`${about}.backoff`, TOOL_RETRY_BACKOFFS, backoff),
    ...integerProblems(`${about}.backoffMs`, backoffMs, 0, MAX_BACKOFF_MS),
  ];
}

function choiceProblems(about: string, choices: readonly string[], value: unknown): string[] {
  const isGood = isAbsent(value) || isOneOf(choices, value);
  return problemUnless(isGood, `${about} must be one of: ${choices.join(", ")}`);
}

function integerProblems(about: string, value: unknown, least: number, most: number): string[] {
  const isGood = Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
  return problemUnless(isAbsent(value) || isGood, `${about} must be an integer from ${least} to ${most}`);
}

function isOneOf<Choice extends string>(choices: readonly Choice[], value: unknown): value is Choice {
  return choices.some((choice) => choice === value);
}

function isRecordOrAbsent(value: unknown): boolean {
  return isAbsent(value) || isPlainRecord(value);
}

function isAbsent(value: unknown): value is null | undefined {
  return value === undefined || value === null;
}

function nameOf({ name }: UnknownRecord): string {
  return typeof name === "string" ? name.trim() : "";
}

/** What the plug-in changes later of what it handed in changes nothing here. */
function copyOf<Value>(value: Value): Value {
  return JSON.parse(JSON.stringify(value));
}
