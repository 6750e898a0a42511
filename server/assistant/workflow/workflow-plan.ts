import { isPlainRecord, recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { listOf, textOf } from "../../../common/product/loose-values.ts";
import { jsonInReply } from "../../ai/json-in-reply.ts";
import { tryParse } from "../../db/asset-record.ts";
import { listReferredSteps } from "./step-arguments.ts";

/** What the language model proposes to do for a request of the user: calls of tools, some of which wait for others. */
export interface WorkflowPlan {
  /** Whether the request can be met at all. */
  feasible: boolean;
  /** Why it can or can't. */
  reason: string;
  steps: WorkflowStep[];
}

/** One call of a tool. `id` and `tool` are empty where the model has left them out. */
export interface WorkflowStep {
  id: string;
  tool: string;
  description: string;
  /** Values, or references to what other steps have answered: `step-arguments.ts` follows them. */
  args: UnknownRecord;
  /** The ids that the arguments led to when the user was asked. The tool is called for nothing else. */
  agreedIds?: UnknownRecord;
  /** The steps that come first. */
  dependsOn: string[];
  critical: boolean;
  /** Whether the user has to say yes to it. */
  requiresApproval: boolean;
  retryPolicy: UnknownRecord | null;
  /** Tidies up when the step has failed. */
  compensationTool: string | null;
}

const UNREADABLE: WorkflowPlan = { feasible: false, reason: "LLM 返回格式解析失败", steps: [] };

/** The plan in a model's reply, also between other words. Prose, or half a plan, is one that can't be carried out. */
export function readPlan(reply: string): WorkflowPlan {
  const plan: unknown = tryParse(jsonInReply(reply, ["{", "}"]), null);
  if (!isPlainRecord(plan)) return UNREADABLE;
  const steps = listOf(plan.steps);
  if (!steps.every(isPlainRecord)) return UNREADABLE;
  const read = steps.map(readStep);
  return {
    feasible: plan.feasible === true,
    reason: textOf(plan.reason),
    steps: read.map((step) => inTurn(step, read)),
  };
}

/** A step comes after those whose answers it uses. Models forget to say so, and both would run at once. */
function inTurn(step: WorkflowStep, steps: readonly WorkflowStep[]): WorkflowStep {
  const used = Object.values(step.args).flatMap(listReferredSteps);
  const known = used.filter((id) => steps.some((other) => other.id === id));
  return { ...step, dependsOn: [...new Set([...step.dependsOn, ...known])] };
}

function readStep(step: UnknownRecord): WorkflowStep {
  return {
    id: textOf(step.id),
    tool: textOf(step.tool),
    description: textOf(step.description),
    args: recordOrEmpty(step.args),
    dependsOn: [step.dependsOn ?? []].flat().map(textOf),
    critical: Boolean(step.critical),
    requiresApproval: Boolean(step.requiresApproval),
    retryPolicy: isPlainRecord(step.retryPolicy) ? step.retryPolicy : null,
    compensationTool: textOf(step.compensationTool) || null,
  };
}
