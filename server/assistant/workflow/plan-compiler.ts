import type { Database } from "better-sqlite3";
import { defaultRiskForEffect } from "../../../common/agent-tool-spec.ts";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { problemUnless } from "../../../common/problem-unless.ts";
import { readPluginToolSpec } from "../../plugins/tool-registry.ts";
import type { BuiltinTools } from "../tools/builtin-tool.ts";
import { readStepReference } from "./step-arguments.ts";
import type { WorkflowPlan, WorkflowStep } from "./workflow-plan.ts";

export interface CompiledPlan {
  /** Whether there are no errors. */
  ok: boolean;
  errors: string[];
  warnings: string[];
}

/** Finds what is wrong with a plan before anything of it runs. What follows from that is up to the caller. */
export class PlanCompiler {
  readonly #db: Database;
  readonly #builtinTools: Pick<BuiltinTools, "has" | "get">;

  constructor(db: Database, builtinTools: Pick<BuiltinTools, "has" | "get">) {
    this.#db = db;
    this.#builtinTools = builtinTools;
  }

  compile({ steps }: Pick<WorkflowPlan, "steps">): CompiledPlan {
    if (steps.length === 0) return { ok: false, errors: ["DAG has no steps"], warnings: [] };
    const errors = [
      ...steps.flatMap((step) => this.#toolErrors(step)),
      ...repeatedIds(steps).map((id) => `Duplicate step id: "${id}"`),
      ...dependencyErrors(steps),
      ...problemUnless(!hasCircle(steps), "DAG contains a cycle (circular dependency)"),
      ...referenceErrors(steps),
    ];
    const warnings = [...this.#outputWarnings(steps), ...steps.flatMap((step) => this.#riskWarnings(step))];
    return { ok: errors.length === 0, errors, warnings };
  }

  #toolErrors({ id, tool }: WorkflowStep): string[] {
    const errors = id ? [] : ['A step is missing an "id" field'];
    if (!tool) return [...errors, `Step "${id || "?"}" is missing a "tool" field`];
    const isKnown = this.#builtinTools.has(tool) || readPluginToolSpec(this.#db, tool) !== null;
    return isKnown ? errors : [...errors, `Step "${id || "?"}": unknown tool "${tool}"`];
  }

  #outputWarnings(steps: readonly WorkflowStep[]): string[] {
    return steps.flatMap(listReferences).flatMap(({ from, stepId, path: [field] }) => {
      const tool = steps.find(({ id }) => id === stepId)?.tool;
      if (!tool || !field || (this.#outputsOf(tool)?.includes(field) ?? true)) return [];
      return `Step "${from}" expects "$${stepId}.${field}" but tool "${tool}" output schema has no field "${field}"`;
    });
  }

  #outputsOf(tool: string): readonly string[] | undefined {
    const declared = readPluginToolSpec(this.#db, tool)?.outputSchema?.properties;
    return this.#builtinTools.get(tool)?.outputs ?? (isPlainRecord(declared) ? Object.keys(declared) : undefined);
  }

  #riskWarnings({ id, tool }: WorkflowStep): string[] {
    const spec = readPluginToolSpec(this.#db, tool);
    if (!spec || (spec.riskLevel ?? defaultRiskForEffect(spec.effect)) !== "L3") return [];
    return [`Step "${id || "?"}": tool "${tool}" is L3 (destructive/external) — will require approval`];
  }
}

/** The ids that stand before another step already, once for each time. */
function repeatedIds(steps: readonly WorkflowStep[]): string[] {
  const ids = steps.map(({ id }) => id).filter(Boolean);
  return ids.filter((id, index) => ids.indexOf(id) < index);
}

function dependencyErrors(steps: readonly WorkflowStep[]): string[] {
  return steps.flatMap(({ id, dependsOn }) =>
    dependsOn
      .filter((dependency) => !hasStep(steps, dependency))
      .map((dependency) => `Step "${id || "?"}" depends on unknown step "${dependency}"`),
  );
}

function referenceErrors(steps: readonly WorkflowStep[]): string[] {
  return steps
    .flatMap(listReferences)
    .filter(({ stepId }) => !hasStep(steps, stepId))
    .map(({ from, argument, stepId }) => `Step "${from}" arg "${argument}" references unknown step "$${stepId}"`);
}

/** Whether some steps wait for one another: then taking away those that wait for nobody never leaves none. */
function hasCircle(steps: readonly WorkflowStep[]): boolean {
  const waiting = steps.filter(({ dependsOn }) => dependsOn.some((id) => hasStep(steps, id)));
  return waiting.length > 0 && (waiting.length === steps.length || hasCircle(waiting));
}

function hasStep(steps: readonly WorkflowStep[], wantedId: string): boolean {
  return wantedId !== "" && steps.some(({ id }) => id === wantedId);
}

function listReferences({ id, args }: WorkflowStep) {
  return Object.entries(args).flatMap(([argument, value]) => {
    const reference = readStepReference(value);
    return reference ? [{ from: id || "?", argument, ...reference }] : [];
  });
}
