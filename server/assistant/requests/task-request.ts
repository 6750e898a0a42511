import type { Database } from "better-sqlite3";
import type { LanguageModel } from "../../ai/llm.ts";
import { askLibrary } from "../../assets/library-questions.ts";
import { type MemoryServices, rememberEpisode } from "./episodes.ts";
import { type PlanServices, startPlan } from "./plan-start.ts";

interface TaskServices extends PlanServices, MemoryServices {
  db: Database;
  languageModel: Pick<LanguageModel, "callLLM">;
}

interface TaskRequest {
  message: string;
  /** The assets that it is about. */
  modelIds: readonly string[];
  /** Only asks what would be done. */
  simulate: boolean;
  /** Keeps what was done out of the assistant's memory. */
  skipMemory: boolean;
}

/** Plans a task and does it, or asks first, where the user wants to be asked. */
export async function runTask(services: TaskServices, { message, modelIds, simulate, skipMemory }: TaskRequest) {
  const { db, languageModel, workflowEngine } = services;
  const inputContext = { ...(await askLibrary(db, "countAssets")), modelIds };
  const plan = await workflowEngine.plan(message, inputContext, languageModel.callLLM);
  if (!plan.feasible) {
    const reply = plan.reason ? { reply: plan.reason } : { replyKey: "agentReply.cannotPlan" };
    return { ok: false, ...reply, actionsCount: 0 };
  }
  const { ok, errors, warnings: compileWarnings } = workflowEngine.compilePlan(plan);
  if (!ok) {
    const replyArgs = [errors.join("; ")];
    return { ok: false, replyKey: "agentReply.compileFailed", replyArgs, actionsCount: 0, compileWarnings };
  }
  if (simulate) return { ok: true, simulation: workflowEngine.simulate(plan), compileWarnings };

  const { answer, executed } = await startPlan(services, { message, plan, inputContext });
  if (answer) return answer;
  const { runId, status, actionsCount, policyDecisions } = executed;
  if (!skipMemory) await rememberEpisode(services, { message, modelIds, actionsCount });
  const reply = { replyKey: "agentReply.executed", replyArgs: [actionsCount] };
  return { ok: true, runId, status, actionsCount, ...reply, policyDecisions, compileWarnings };
}

/** What would be done for a task. Nothing of it is kept. */
export async function simulateTask({ db, languageModel, workflowEngine }: TaskServices, message: string) {
  const plan = await workflowEngine.plan(message, await askLibrary(db, "countAssets"), languageModel.callLLM);
  if (plan.feasible) return workflowEngine.simulate(plan);
  return { feasible: false, reason: plan.reason || undefined };
}
