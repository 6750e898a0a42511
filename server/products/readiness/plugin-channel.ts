import { isPlainRecord, ownField, recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { listOf, numberOf, textOf } from "../../../common/product/loose-values.ts";
import type { ProductPackRecord } from "../../../common/product/product-record.ts";
import type { ChannelReadiness, ReadinessSeverity } from "../../../common/product/readiness.ts";
import { getProductPackChannel } from "../productpack-registry.ts";
import { createIssueLists } from "./issue-lists.ts";
import type { ReadinessContext } from "./readiness-context.ts";

/** A sales channel that asks what another one asks, and some fields more. */
interface PluginChannel {
  id: string;
  /** The channel that it builds on: one of the program's own, or of any plug-in. */
  base: string;
  label: string;
  rules: FieldRule[];
}

interface FieldRule {
  /** The names on the way to the value: "logistics.weightG". */
  field: string;
  label: string;
  message: string;
  severity: ReadinessSeverity;
  /** What the channel's score loses without the field. */
  weight: number;
}

const SEVERITIES = ["required", "warning", "suggestion"] as const;
const MAX_ID_LENGTH = 128;
const MAX_TEXT_LENGTH = 240;
const MAX_RULES = 64;
const FIELD = /^[a-z][\w.]{0,127}$/i;

const unusableBase = (problem: string) =>
  new Failure(400, problem, { code: "PRODUCTPACK_PLUGIN_CONTRIBUTION_INVALID" });

/** Reads a channel as the manifest of a plug-in declares it. */
export function readPluginChannel(declared: unknown): PluginChannel {
  const { id: givenId, extends: givenBase, label, requiredFields, rules: givenRules } = recordOrEmpty(declared);
  const id = textOf(givenId).slice(0, MAX_ID_LENGTH).toLowerCase();
  const base = (textOf(givenBase) || "generic").slice(0, MAX_ID_LENGTH).toLowerCase();
  const rules = [...listOf(requiredFields).map((field) => ({ field })), ...listOf(givenRules).map(recordOrEmpty)].map(
    readRule,
  );
  if (!id || id === base) throw new Error("ProductPack plugin channel id and extends must differ.");
  if (rules.length > MAX_RULES) throw new Error(`ProductPack channel "${id}" has too many rules.`);
  return { id, base, label: (textOf(label) || id).slice(0, MAX_TEXT_LENGTH), rules };
}

/** What the base channel finds, and then an issue for each field that is missing. */
export function evaluatePluginChannel(
  { id, base, rules }: PluginChannel,
  product: ProductPackRecord,
  context: ReadinessContext,
): ChannelReadiness {
  const found = askBase(base, product, context);
  const issues = createIssueLists(context, found);
  let score = found.readiness;
  for (const { weight, ...rule } of rules) {
    const { field, severity } = rule;
    if (isPresent(valueAt(product, field))) continue;
    score = Math.max(score - weight, 0);
    issues.add(severity, () => ({ ...rule, fixAction: field, target: { kind: "field", field } }));
  }
  return { ...found, platform: id, readiness: Math.round(score), ...issues.finish() };
}

/** The channels that are being asked: two that build on each other would ask for ever. */
const asked = new Set<string>();

/** The base may have gone with its plug-in, so it is looked up each time. */
function askBase(base: string, product: ProductPackRecord, context: ReadinessContext): ChannelReadiness {
  const channel = getProductPackChannel(base);
  if (!channel) throw unusableBase(`ProductPack base channel "${base}" is unavailable.`);
  if (asked.has(base)) throw unusableBase(`ProductPack base channel "${base}" builds on itself.`);
  asked.add(base);
  try {
    return channel.validate(product, context);
  } finally {
    asked.delete(base);
  }
}

function readRule({ field: givenField, label, message, severity: given, weight }: UnknownRecord): FieldRule {
  const field = textOf(givenField).slice(0, MAX_ID_LENGTH);
  if (!FIELD.test(field)) throw new Error(`Invalid ProductPack field rule "${field}".`);
  const severity = SEVERITIES.find((known) => known === given) ?? "required";
  const usualWeight = severity === "required" ? 10 : 3;
  return {
    field,
    label: (textOf(label) || field).slice(0, MAX_TEXT_LENGTH),
    message: (textOf(message) || `Add ${field}`).slice(0, MAX_TEXT_LENGTH),
    severity,
    weight: Math.min(Math.max(numberOf(weight) || usualWeight, 0), 100),
  };
}

function valueAt(product: ProductPackRecord, field: string): unknown {
  return field.split(".").reduce<unknown>((value, name) => ownField(Object(value), name), product);
}

/** 0 and false are values. */
function isPresent(value: unknown): boolean {
  if (Array.isArray(value)) return value.length > 0;
  if (isPlainRecord(value)) return Object.keys(value).length > 0;
  return textOf(value) !== "";
}
