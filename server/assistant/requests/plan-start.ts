import type { UnknownRecord } from "../../../common/exact-record.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import type { PolicyEngine } from "../policy-engine.ts";
import { resolveArguments } from "../workflow/step-arguments.ts";
import type { WorkflowEngine } from "../workflow/workflow-engine.ts";
import type { WorkflowPlan } from "../workflow/workflow-plan.ts";
import type { WorkflowStepStates } from "../workflow/workflow-progress.ts";
import { approvalResponse, listApprovalSteps, markApprovalSteps } from "./plan-approval.ts";

export interface PlanServices extends Pick<AssetServices, "getModelById"> {
  policyEngine: PolicyEngine;
  workflowEngine: WorkflowEngine;
}

interface AcceptedPlan {
  /** What the user has asked for. */
  message: string;
  plan: WorkflowPlan;
  inputContext: UnknownRecord;
}

/** Carries a plan out, or keeps it and answers what the user has to be asked first. */
export async function startPlan(
  { getModelById, policyEngine, workflowEngine }: PlanServices,
  { message, plan, inputContext }: AcceptedPlan,
) {
  const policy = policyEngine.evaluate(plan.steps);
  const compileWarnings = workflowEngine.compilePlan(plan).warnings;
  const runId = workflowEngine.createRun(message, markApprovalSteps(plan, policy), inputContext);
  if (policy.mode !== "EXECUTE") {
    const onlyReads = policy.decisions.every(({ mode, riskLevel }) => mode !== "auto" || riskLevel === "L0");
    const states = onlyReads ? (await workflowEngine.execute(runId)).states : {};
    const argumentsOf = ({ args }: WorkflowPlan["steps"][number]) =>
      resolveArguments(args, { context: inputContext, outputOf: (stepId) => states[stepId]?.output });
    const steps = listApprovalSteps(plan, policy, getModelById, argumentsOf);
    return { question: { ...approvalResponse(runId, policy, steps), compileWarnings } };
  }
  const { status, states } = await workflowEngine.execute(runId);
  const actionsCount = countDone(states);
  return { executed: { runId, status, states, actionsCount, policyDecisions: policy.decisions, compileWarnings } };
}

/** How many steps have done their work. */
export function countDone(states: WorkflowStepStates): number {
  return Object.values(states).filter(({ status }) => status === "done").length;
}
