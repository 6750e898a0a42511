import {
  areDistinct,
  type Check,
  exactRecord,
  listOf,
  oneOf,
  plainRecord,
  suchThat,
} from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { copyPlain, newCount } from "../../../common/plain-copy.ts";
import { STEP_RULES } from "./workflow-copy-rules.ts";

/** The steps that a workflow may have, and what each can do. */
export const STEP_CAPABILITIES = Object.freeze({
  collect: "commerce.taobao.product.read",
  watermark: "image.watermark",
  seo: "commerce.seo",
  ocr: "image.ocr_translate",
} as const);

export type WorkflowStep = keyof typeof STEP_CAPABILITIES;
/** Something for each step of a workflow, in the order of the steps. */
export type ForEachStep<Value> = Readonly<Partial<Record<WorkflowStep, Value>>>;

/** Which steps are to be done, in this order, and with what. */
export interface CapabilityWorkflowPlan {
  readonly version: typeof WORKFLOW_VERSION;
  readonly steps: readonly WorkflowStep[];
  readonly inputs: ForEachStep<unknown>;
}

export type CapabilityWorkflowContract = ReturnType<typeof createCapabilityWorkflowContract>;

export const WORKFLOW_VERSION = "0.1.0";
const CANONICAL_STEPS = Object.freeze(Object.keys(STEP_CAPABILITIES) as WorkflowStep[]);
const METADATA = Object.freeze({
  version: WORKFLOW_VERSION,
  canonicalSteps: CANONICAL_STEPS,
  capabilities: STEP_CAPABILITIES,
});

const failures = fixedFailures("capability_workflow", { invalid: "Capability workflow is invalid." });

const readRequest = exactRecord({
  steps: suchThat(listOf(oneOf(...CANONICAL_STEPS)), (steps) => steps.length > 0 && areDistinct(steps)),
  inputs: plainRecord,
});

export function createCapabilityWorkflowContract() {
  return Object.freeze({ normalize, metadata: () => METADATA });
}

/** The plan is frozen and shares nothing with the request. */
function normalize(request: unknown): CapabilityWorkflowPlan {
  return orFail(failures.invalid, () => {
    const { steps, inputs } = readRequest(request);
    return Object.freeze({ version: WORKFLOW_VERSION, steps, inputs: readInputs(steps, inputs) });
  });
}

/** The steps are counted apart, but no two may share a part. */
function readInputs(steps: readonly WorkflowStep[], inputs: unknown): ForEachStep<unknown> {
  const met = new Set<object>();
  const copyInput: Check<unknown> = (input) => copyPlain(input, STEP_RULES, newCount(met));
  return exactRecord(Object.fromEntries(steps.map((step) => [step, copyInput])))(inputs);
}
