import type { Database } from "better-sqlite3";
import type { CallLLM, LanguageModel } from "../../ai/llm.ts";
import { askLibrary } from "../../assets/library-questions.ts";
import type { PassEnd } from "../workflow/workflow-pass.ts";
import { type MemoryServices, recall, rememberEpisode } from "./episodes.ts";
import { type PlanServices, startPlan } from "./plan-start.ts";

interface ChatServices extends PlanServices, MemoryServices {
  db: Database;
  languageModel: Pick<LanguageModel, "callLLM">;
}

interface ChatMessage {
  message: string;
  /** "zh" has the model write Chinese, anything else English. */
  lang?: string;
  /** Keeps what was done out of the assistant's memory. */
  skipMemory?: boolean;
  /** Whether nobody waits for the answer any more. */
  isGone: () => boolean;
}

const MAX_OUTPUT_LENGTH = 12_000;

/**
 * Does what the user asks for in plain words, and answers what became of it; or asks first, where the user wants to be
 * asked. Whoever stops waiting before there is a plan has taken the request back: null.
 */
export async function answerChat(services: ChatServices, { message, lang, skipMemory, isGone }: ChatMessage) {
  const { db, languageModel, workflowEngine } = services;
  const language = lang === "zh" ? "Chinese" : "English";
  const figures = await askLibrary(db, "countAssets");
  const instructions = [
    "You are the Plivora assistant. You help the user manage their 3D model asset library.",
    `Current library: ${figures.total} models, ${figures.withFiles} downloaded files.`,
    `Write any human-readable text (explanations, and the plan's "reason" field) in ${language}.`,
    await recall(services, message),
  ].join("\n");

  const plan = await workflowEngine.plan(message, figures, withInstructions(languageModel.callLLM, instructions));
  if (isGone()) return null;
  if (!plan.feasible) {
    const reply = plan.reason ? { reply: plan.reason } : { replyKey: "agentReply.cannotHandle" };
    return { ...reply, actionsCount: 0 };
  }
  const { answer, executed } = await startPlan(services, { message, plan, inputContext: figures });
  if (answer) return answer;

  const { runId, actionsCount, policyDecisions, compileWarnings } = executed;
  const reply = await summarize(languageModel.callLLM, { message, language, outcome: describeOutcome(executed) });
  if (!skipMemory) await rememberEpisode(services, { message, actionsCount });
  return {
    ...(reply ? { reply } : { replyKey: "agentReply.executed", replyArgs: [actionsCount] }),
    actionsCount,
    runId,
    policyDecisions,
    compileWarnings,
  };
}

/** One system message only: beside a second one, smaller models answer the question instead of planning it. */
function withInstructions(callLLM: CallLLM, instructions: string): CallLLM {
  return (messages, options) => {
    const merged = messages.map(({ role, content }) => {
      return { role, content: role === "system" ? `${instructions}\n\n${content}` : content };
    });
    return callLLM(merged, options);
  };
}

/** What was done, in the model's own words; nothing when it can't say. */
async function summarize(
  callLLM: CallLLM,
  { message, language, outcome }: Record<"message" | "language" | "outcome", string>,
): Promise<string> {
  const instructions = `You are the Plivora assistant. Reply to the operation result concisely (1-2 sentences) in ${language}.`;
  const messages = [
    { role: "system", content: instructions },
    { role: "user", content: message },
    { role: "user", content: outcome },
  ];
  try {
    return await callLLM(messages, { maxTokens: 80, temperature: 0.3 });
  } catch {
    return ""; // the number of actions tells, too
  }
}

function describeOutcome({ status, states, actionsCount }: PassEnd & { actionsCount: number }): string {
  const results = Object.entries(states).map(([id, { status, output, error }]) => [id, { status, output, error }]);
  const outputs = JSON.stringify(Object.fromEntries(results)).slice(0, MAX_OUTPUT_LENGTH);
  return `${actionsCount} tool action(s) executed, status: ${status}. Here are the real tool outputs — answer strictly from them, do not guess: ${outputs}`;
}
