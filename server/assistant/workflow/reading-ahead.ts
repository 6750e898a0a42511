import type { UnknownRecord } from "../../../common/exact-record.ts";
import { listReferredSteps, resolveArguments } from "./step-arguments.ts";
import { callTool, type ToolServices } from "./step-tools.ts";
import type { WorkflowPlan, WorkflowStep } from "./workflow-plan.ts";

/** Arguments such as "id", "modelIds" and "asset_id": they say what a step is about, the others what becomes of it. */
const NAMES_ITS_SUBJECT = /ids?$/i;

/**
 * Runs those steps of a plan that only read and wait for nothing else. Answers how another step reads with what they have
 * found, as far as it doesn't depend on more. Fails when a step does, or when it hasn't found what another needs.
 */
export async function readAhead(
  services: ToolServices,
  { steps }: WorkflowPlan,
  context: UnknownRecord,
): Promise<(step: WorkflowStep) => WorkflowStep> {
  const outputs = new Map<string, unknown>();
  const sources = { context, outputOf: (stepId: string) => outputs.get(stepId) };
  const isReady = ({ id, tool, dependsOn, requiresApproval }: WorkflowStep) =>
    !outputs.has(id) &&
    !requiresApproval &&
    services.policyEngine.getRiskLevel(tool) === "L0" &&
    dependsOn.every((dependency) => outputs.has(dependency));

  for (let ready = steps.filter(isReady); ready.length > 0; ready = steps.filter(isReady)) {
    await Promise.all(
      ready.map(async ({ id, tool, args }) => {
        outputs.set(id, await callTool(services, tool, resolveArguments(args, sources), "question"));
      }),
    );
  }
  return (step) => {
    const known = Object.entries(step.args).filter(([, value]) =>
      listReferredSteps(value).every((id) => outputs.has(id)),
    );
    const resolved = Object.entries(resolveArguments(Object.fromEntries(known), sources));
    return settleSubject(step, Object.fromEntries(resolved.filter(([name]) => NAMES_ITS_SUBJECT.test(name))));
  };
}

/**
 * From now on the step is about these ids, whatever else is found later. What it writes of an asset, such as its tags and
 * one more, is read anew when the step runs: the asset may have been edited by then. That has to belong to the same ids.
 */
function settleSubject(step: WorkflowStep, ids: UnknownRecord): WorkflowStep {
  const args = { ...step.args, ...ids };
  const readsMore = Object.values(args).some((value) => listReferredSteps(value).length > 0);
  return readsMore ? { ...step, agreedIds: ids } : { ...step, args };
}
