import { exactRecord, operation } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { createCapabilityWorkflowContract } from "./capability-workflow-contract.ts";
import {
  type CapabilityStepHandler,
  type CapabilityStepHandlers,
  createCapabilityWorkflowRunner,
} from "./capability-workflow-runner.ts";

export type CapabilityWorkflowComposition = ReturnType<typeof createCapabilityWorkflowComposition>;

const failures = fixedFailures("capability_workflow_composition", {
  invalid: "Capability workflow composition is invalid.",
});

const handler = operation<CapabilityStepHandler>({ plain: true });
const readHandlers = exactRecord({ collect: handler, watermark: handler, seo: handler, ocr: handler });

/** Workflows whose steps are done by these handlers; all four are needed, whatever is asked for later. */
export function createCapabilityWorkflowComposition({ handlers }: { handlers: CapabilityStepHandlers }) {
  return orFail(failures.invalid, () => {
    const workflowContract = createCapabilityWorkflowContract();
    const { run } = createCapabilityWorkflowRunner({ workflowContract, handlers: readHandlers(handlers) });
    return Object.freeze({ run, metadata: workflowContract.metadata });
  });
}
