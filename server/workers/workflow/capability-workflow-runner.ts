import { RefusedValue } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { copyPlain, newCount } from "../../../common/plain-copy.ts";
import {
  type CapabilityWorkflowContract,
  type CapabilityWorkflowPlan,
  type ForEachStep,
  STEP_CAPABILITIES,
  type WORKFLOW_VERSION,
  type WorkflowStep,
} from "./capability-workflow-contract.ts";
import { STEP_RULES } from "./workflow-copy-rules.ts";

/** What a step is told. */
export interface CapabilityStepContext {
  readonly step: WorkflowStep;
  readonly capability: (typeof STEP_CAPABILITIES)[WorkflowStep];
  readonly input: unknown;
  /** What the steps before it have answered. */
  readonly priorResults: ForEachStep<unknown>;
}

/**
 * Does one step, whatever that takes. It is a plain function that answers a promise: one that is declared `async` is
 * refused.
 */
export type CapabilityStepHandler = (context: CapabilityStepContext) => Promise<unknown>;
export type CapabilityStepHandlers = Readonly<Record<WorkflowStep, CapabilityStepHandler>>;

export interface CapabilityWorkflowResult {
  readonly version: typeof WORKFLOW_VERSION;
  readonly steps: readonly WorkflowStep[];
  readonly results: ForEachStep<unknown>;
}

const failures = fixedFailures("capability_workflow_runner", { failed: "Capability workflow runner failed." });

/** Runs the steps one after another, in the order of the request. When one fails nothing is answered, nor taken back. */
export function createCapabilityWorkflowRunner({
  workflowContract,
  handlers,
}: {
  workflowContract: CapabilityWorkflowContract;
  handlers: CapabilityStepHandlers;
}) {
  return Object.freeze({ run });

  function run(request: unknown): Promise<CapabilityWorkflowResult> {
    return orFail(failures.failed, async () => runSteps(workflowContract.normalize(request)));
  }

  async function runSteps({ version, steps, inputs }: CapabilityWorkflowPlan): Promise<CapabilityWorkflowResult> {
    const results: Partial<Record<WorkflowStep, unknown>> = {};
    const met = new Set<object>();
    for (const step of steps) {
      // A copy for each step: one may pass on what it was told, and no two may answer the same record.
      const priorResults = copyPlain(results, { maxDepth: Number.POSITIVE_INFINITY }) as ForEachStep<unknown>;
      const context = { step, capability: STEP_CAPABILITIES[step], input: inputs[step], priorResults };
      const answer = handlers[step](Object.freeze(context));
      if (!(answer instanceof Promise)) throw new RefusedValue();
      results[step] = copyPlain(await answer, STEP_RULES, newCount(met));
    }
    return Object.freeze({ version, steps, results: Object.freeze(results) });
  }
}
