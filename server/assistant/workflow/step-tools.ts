import { setTimeout as sleep } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import type { Failure } from "../../../common/failure.ts";
import { numberOf } from "../../../common/product/loose-values.ts";
import type { PolicyEngine } from "../policy-engine.ts";
import type { ToolGateway } from "../tool-gateway.ts";
import type { BuiltinTool, BuiltinTools } from "../tools/builtin-tool.ts";
import { keepOutput, readKeptOutput } from "./run-records.ts";
import type { WorkflowStep } from "./workflow-plan.ts";

export interface ToolServices {
  db: Database;
  builtinTools: BuiltinTools;
  policyEngine: PolicyEngine;
  executeAgentTool: ToolGateway["executeAgentTool"];
}

/** The pass in which the tools are called. */
interface Pass {
  runId: string;
  isCancelled: () => boolean;
  /** The step's arguments, as they stand at the moment. */
  argumentsOf: (step: WorkflowStep) => UnknownRecord;
  tell: (event: string, payload: object) => void;
}

/** What has become of a step's tool; null when the run was cancelled first. */
type ToolEnd = { output: unknown } | { error: string; wasCalled: boolean } | null;

const MAX_PASS_MS = 3_600_000;
const MAX_TRIES = 5;
const USUAL_BACKOFF_MS = 500;

/** Calls the tools of a run's steps, for an hour at most. */
export function createStepTools(services: ToolServices, { runId, isCancelled, argumentsOf, tell }: Pass) {
  const { db, builtinTools, policyEngine } = services;
  const endsAt = performance.now() + MAX_PASS_MS;
  return { runTool, compensate };

  /** Tries as often as the step allows. A tool that has done its work isn't called again, whoever asks. */
  async function runTool(step: WorkflowStep): Promise<ToolEnd> {
    const { maxTries, delayAfter } = readRetryPolicy(step.retryPolicy);
    const keyOf = (attempt: number) => `${runId}:${step.id}:${attempt}`;
    const everyKey = Array.from({ length: MAX_TRIES }, (_, index) => keyOf(index + 1));
    const kept = readKeptOutput(db, everyKey);
    if (kept !== null) return { output: kept };
    for (let attempt = 1; !isCancelled(); attempt++) {
      const isOver = performance.now() > endsAt;
      if (isOver) return { error: "Capability token denied: token_expired", wasCalled: attempt > 1 };
      try {
        const output = await callTool(services, step.tool, argumentsOf(step), runId);
        keepOutput(db, keyOf(attempt), output);
        return { output };
      } catch (thrown) {
        const error = (thrown as Error).message;
        if (attempt >= maxTries) return { error, wasCalled: true };
        const delay = delayAfter(attempt);
        tell("step_retrying", { stepId: step.id, attempt, maxTries, delay, error });
        await sleep(delay);
      }
    }
    return null;
  }

  /** Tidies up after a failed step, if the user lets the tool run unasked or has agreed to a step that is as risky. */
  async function compensate(step: WorkflowStep, { isApproved }: { isApproved: boolean }): Promise<void> {
    const { id: stepId, tool, args, compensationTool } = step;
    const builtin = compensationTool && builtinTools.get(compensationTool);
    if (!builtin) return;
    const { mode, riskLevel } = policyEngine.evaluate([{ tool: compensationTool, args }]).decisions[0]!;
    const isAgreedTo = isApproved && riskLevel <= policyEngine.getRiskLevel(tool);
    if (mode !== "auto" && !isAgreedTo) return;
    try {
      await runBuiltin(builtin, argumentsOf(step), "compensation");
      tell("step_compensated", { stepId, compensationTool });
    } catch (error) {
      console.warn(`[Workflow] Compensation failed for ${stepId}:`, (error as Error).message);
    }
  }
}

/** Calls the tool of a step, whatever the policy says of it. */
export async function callTool(
  { builtinTools, executeAgentTool }: Pick<ToolServices, "builtinTools" | "executeAgentTool">,
  tool: string,
  args: UnknownRecord,
  runId: string,
): Promise<unknown> {
  const builtin = builtinTools.get(tool);
  if (builtin) return runBuiltin(builtin, args, "engine");
  try {
    return await executeAgentTool(tool, args, { type: "workflow", id: runId });
  } catch (error) {
    throw new Error(`Tool ${tool} returned ${(error as Partial<Failure>).statusCode ?? 500}`);
  }
}

/** A call that came in vain has failed, whichever way the tool says so. */
async function runBuiltin(tool: BuiltinTool, args: UnknownRecord, actorId: string): Promise<unknown> {
  const result = await tool.run(args, { type: "workflow", id: actorId });
  const { ok, error } = recordOrEmpty(result);
  if (ok === false) throw new Error(String(error));
  return result;
}

/** How often a step may be tried, and how long it waits after a failure. */
function readRetryPolicy(policy: UnknownRecord | null) {
  const { maxAttempts, backoff, backoffMs } = policy ?? {};
  const delay = numberOf(backoffMs) ?? USUAL_BACKOFF_MS;
  return {
    maxTries: Math.min(Math.max(Math.floor(numberOf(maxAttempts) ?? 1), 1), MAX_TRIES),
    delayAfter: (attempt: number) => (backoff === "exponential" ? delay * 2 ** (attempt - 1) : delay),
  };
}
