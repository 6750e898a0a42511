import type { UnknownRecord } from "../../../common/exact-record.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import type { PolicyEngine } from "../policy-engine.ts";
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

/** Carries a plan out; or answers at once, where the user has to be asked first or it can't begin. */
export async function startPlan(services: PlanServices, { message, plan, inputContext }: AcceptedPlan) {
  const { getModelById, policyEngine, workflowEngine } = services;
  const policy = policyEngine.evaluate(plan.steps);
  const { decisions: policyDecisions } = policy;
  const compileWarnings = workflowEngine.compilePlan(plan).warnings;
  if (policy.mode === "EXECUTE") {
    const runId = workflowEngine.createRun(message, plan, inputContext);
    const { status, states } = await workflowEngine.execute(runId);
    const actionsCount = countDone(states);
    return { executed: { runId, status, states, actionsCount, policyDecisions, compileWarnings } };
  }
  let marked: WorkflowPlan;
  try {
    marked = markApprovalSteps(plan, policy, await workflowEngine.readAhead(plan, inputContext));
  } catch (error) {
    const replyArgs = [(error as Error).message];
    return { answer: { ok: false, replyKey: "agentReply.error", replyArgs, actionsCount: 0, compileWarnings } };
  }
  const runId = workflowEngine.createRun(message, marked, inputContext);
  const steps = listApprovalSteps(marked, policy, getModelById);
  return { answer: { ...approvalResponse(runId, policy, steps), compileWarnings } };
}

/** How many steps have done their work. */
export function countDone(states: WorkflowStepStates): number {
  return Object.values(states).filter(({ status }) => status === "done").length;
}
