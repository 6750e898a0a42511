import { listOf } from "../../../common/product/loose-values.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import type { PolicyDecision } from "../policy-engine.ts";
import type { WorkflowPlan, WorkflowStep } from "../workflow/workflow-plan.ts";

/** A step that waits for the user's yes, as the user is shown it. */
type ApprovalStep = ReturnType<typeof listApprovalSteps>[number];

const MAX_NAMED_ASSETS = 50;

/** The plan with a mark on all that the policy doesn't let run by itself, and with what the user is going to agree to. */
export function markApprovalSteps(
  plan: WorkflowPlan,
  { decisions }: PolicyDecision,
  settled: (step: WorkflowStep) => WorkflowStep,
): WorkflowPlan {
  const steps = plan.steps.map((step, index) =>
    decisions[index]!.mode === "auto" ? step : { ...settled(step), requiresApproval: true },
  );
  return { ...plan, steps };
}

export function listApprovalSteps(
  { steps }: WorkflowPlan,
  { decisions }: PolicyDecision,
  getModelById: AssetServices["getModelById"],
) {
  return steps.flatMap((step, index) => {
    const { mode, riskLevel } = decisions[index]!;
    if (mode === "auto") return [];
    const { id: stepId, tool, description, args } = step;
    const affectedNames = approvalAffectedNames(step, getModelById);
    return [{ stepId, tool, description: description || tool, args, riskLevel, mode, affectedNames }];
  });
}

/** The question whether a run may begin. It comes in English, and as the key of a text for those who know more languages. */
export function approvalResponse(runId: string, policy: PolicyDecision, requiredApprovals: readonly ApprovalStep[]) {
  const affectedCount = requiredApprovals.length;
  const s = affectedCount === 1 ? "" : "s";
  const [replyKey, confirmMessage] =
    policy.mode === "APPROVE"
      ? ["agentReply.needsConfirm", `This workflow needs your confirmation for ${affectedCount} high-risk action${s}.`]
      : ["agentReply.needsReview", `The agent wants to make ${affectedCount} change${s}. Review before it runs.`];
  return {
    ok: false,
    needsConfirm: true,
    runId,
    approvalStepIds: requiredApprovals.map(({ stepId }) => stepId),
    requiredApprovals,
    affectedCount,
    confirmMessage,
    replyKey,
    replyArgs: [affectedCount],
    policyDecisions: policy.decisions,
  };
}

/** The assets that a step is about, as far as that is known before it runs. */
function approvalAffectedNames(
  { args, agreedIds }: WorkflowStep,
  getModelById: AssetServices["getModelById"],
): string[] {
  const { id, assetId: target, modelId, ids, modelIds } = { ...args, ...agreedIds };
  const named = [id, target, modelId, ...listOf(ids), ...listOf(modelIds)].filter((value) => typeof value === "string");
  return [...new Set(named)].slice(0, MAX_NAMED_ASSETS).flatMap((assetId) => getModelById(assetId)?.name || []);
}
