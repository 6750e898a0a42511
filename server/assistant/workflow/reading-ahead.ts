import type { UnknownRecord } from "../../../common/exact-record.ts";
import { listReferredSteps, resolveArguments } from "./step-arguments.ts";
import { callTool, type ToolServices } from "./step-tools.ts";
import type { WorkflowPlan, WorkflowStep } from "./workflow-plan.ts";

/**
 * Runs those steps of a plan that only read and wait for nothing else, and answers what the arguments of the others are by
 * that; those that depend on more are left out. Fails when a step does, or when it hasn't found what another needs.
 */
export async function readAhead(
  services: ToolServices,
  { steps }: WorkflowPlan,
  context: UnknownRecord,
): Promise<(step: WorkflowStep) => UnknownRecord> {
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
  return ({ args }) => {
    const known = Object.entries(args).filter(([, value]) => listReferredSteps(value).every((id) => outputs.has(id)));
    return resolveArguments(Object.fromEntries(known), sources);
  };
}
