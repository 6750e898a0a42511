import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { openAssistant } from "../../../testing/assistant.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import type { AssistantMemory } from "../../assistant/requests/episodes.ts";
import { registerChatRoute } from "./chat.ts";
import { registerWorkflowRoutes } from "./workflows.ts";

function createMemory() {
  return {
    retrieveRelevant: vi.fn(async () => [{ id: "m", type: "preference", importance: 1, content: "Likes PETG" }]),
    getStructuredProfiles: () => [],
    getCoreMemories: () => [],
    buildPromptSection: (memories) => JSON.stringify(memories),
    recordEpisode: vi.fn(async () => {}),
  } satisfies AssistantMemory;
}

async function openChat({ timeoutMs, memorySystem }: { timeoutMs?: number; memorySystem?: AssistantMemory } = {}) {
  const program = await openAssistant(
    (app, ctx) => {
      registerChatRoute(app, { ...ctx, memorySystem });
      registerWorkflowRoutes(app, { ...ctx, memorySystem });
    },
    { timeoutMs },
  );
  const { ask, db, model } = program;
  addAsset(db, { id: "a", name: "Dragon" });
  return {
    ...program,
    chat: async (message: string, more = {}) => (await ask("POST /api/ai/chat", { message, ...more })).body,
    library: () =>
      db.prepare<[], { id: string; name: string; deleted: number }>("SELECT id, name, deleted FROM models").all(),
    countRuns: () => db.prepare("SELECT count(*) FROM workflow_runs").pluck().get(),
    askedOf: () =>
      model.requests.map(({ body }) => (body as { messages: { role: string; content: string }[] }).messages),
  };
}

test("a question is answered at once, in the user's language, from what the tools have found", async () => {
  const { chat, proposes, askedOf } = await openChat();
  proposes("有什么", [{ tool: "get_stats" }]);
  expect(await chat("有什么", { lang: "zh" })).toMatchObject({
    reply: "All done.",
    actionsCount: 1,
    policyDecisions: [{ tool: "get_stats", mode: "auto" }],
    compileWarnings: [],
  });
  const [planning, summary] = askedOf();
  expect(planning!.map(({ role }) => role)).toEqual(["system", "user"]);
  expect(planning![0]!.content).toMatch(
    /Current library: 1 models, 0 downloaded files\.\n.* in Chinese\.\n.*"search_models"/s,
  );
  expect(summary![0]!.content).toContain("in Chinese");
  expect(summary![2]!.content).toMatch(/^1 tool action\(s\) executed, status: done\..*"total":1/);
});

test("a deletion names its assets and waits", async () => {
  const { chat, proposes, library } = await openChat();
  proposes("away", [{ tool: "delete_model", args: { ids: ["a", "a", "none"] }, description: "Into the trash" }]);
  expect(await chat("The dragon goes away")).toMatchObject({
    ok: false,
    needsConfirm: true,
    approvalStepIds: ["step_0"],
    requiredApprovals: [{ description: "Into the trash", riskLevel: "L3", mode: "approve", affectedNames: ["Dragon"] }],
    affectedCount: 1,
    confirmMessage: "This workflow needs your confirmation for 1 high-risk action.",
    replyKey: "agentReply.needsConfirm",
    replyArgs: [1],
  });
  proposes("rename", [{ tool: "update_model", args: { id: "a" } }, { tool: "asset.inbox.ignore" }]);
  expect(await chat("rename")).toMatchObject({
    confirmMessage: "The agent wants to make 2 changes. Review before it runs.",
    replyKey: "agentReply.needsReview",
  });
  expect(library()).toEqual([{ id: "a", name: "Dragon", deleted: 0 }]);
});

const searchAndDelete = [
  { tool: "search_models", args: { q: "Dragon" } },
  { tool: "delete_model", args: { id: "$step_0.models.0.id" } }, // which comes second by that alone
];

test("who is asked about what a search has found reads its name, and nothing else is deleted", async () => {
  const { chat, proposes, ask, db, library, events } = await openChat();
  proposes("away", searchAndDelete);
  const approve = (runId: string) => ask(`POST /api/workflow/runs/${runId}/approve`, {});
  const question = await chat("The dragon goes away");
  expect(question.requiredApprovals).toMatchObject([{ stepId: "step_1", affectedNames: ["Dragon"] }]);
  // A second question beside the chat's would name nothing.
  expect(events.map(([type]) => type)).not.toContain("workflow.paused_for_approval");

  addAsset(db, { id: "b", name: "Dragon", addedAt: new Date().toISOString() });
  expect((await approve(question.runId)).body).toMatchObject({ status: "done" });
  expect(library()).toMatchObject([
    { id: "a", deleted: 1 },
    { id: "b", deleted: 0 },
  ]);
});

test("what is edited while the question waits stays so, and no asset gets what belongs to another", async () => {
  const { chat, proposes, ask, db } = await openChat();
  const tags = ["$step_0.models.0.tags", "gift"];
  proposes("Tag", [searchAndDelete[0]!, { tool: "update_model", args: { id: "$step_0.models.0.id", tags } }]);
  const approve = async (runId: string) => (await ask(`POST /api/workflow/runs/${runId}/approve`, {})).body;
  const tagsOfDragon = () => db.prepare("SELECT tags FROM models WHERE id = 'a'").pluck().get();
  const { runId } = await chat("Tag the dragon");
  db.prepare("UPDATE models SET tags = ?, name = 'Old Dragon' WHERE id = 'a'").run('["wood"]');
  expect(await approve(runId)).toMatchObject({ status: "done" });
  expect(tagsOfDragon()).toBe('["wood","gift"]');

  const question = await chat("Tag the dragon");
  addAsset(db, { id: "b", name: "Dragon", tags: ["metal"], addedAt: new Date().toISOString() });
  const reason = "What this step is about has changed since you were asked. Please ask again.";
  expect(await approve(question.runId)).toMatchObject({ replyKey: "agentReply.error", replyArgs: [reason] });
  expect(tagsOfDragon()).toBe('["wood","gift"]');
});

const vain: [what: string, query: string, reason: string][] = [
  ["finds nothing", "Unicorn", 'Nothing was found for "$step_0.models.0.id"'],
  ["can't be made", "$step_7.name", 'Nothing was found for "$step_7.name"'],
];
for (const [what, q, reason] of vain) {
  test(`nobody is asked about a plan whose search ${what}`, async () => {
    const { chat, proposes, countRuns } = await openChat();
    proposes("away", [{ ...searchAndDelete[0], args: { q } }, searchAndDelete[1]!]);
    expect(await chat("Take it away")).toMatchObject({ replyKey: "agentReply.error", replyArgs: [reason] });
    expect(countRuns()).toBe(0);
  });
}

const plan = JSON.stringify({ feasible: true, steps: [{ id: "a", tool: "create_model", args: { name: "Vase" } }] });
const silence = new Promise<string>(() => {});
const unreadable = { reply: "LLM 返回格式解析失败", actionsCount: 0 };
const failed = (error: string) => ({ error, replyKey: "agentReply.error", replyArgs: [error] });
type Reply = Parameters<Awaited<ReturnType<typeof openChat>>["model"]["answers"]>[1];
const troubles: [what: string, reply: Reply, answer: object][] = [
  ["refuses", { status: 503 }, failed("Ollama request failed with HTTP 503")],
  ["is silent", silence, failed("Ollama request timed out")],
  ["answers prose", "Sure! I would {first} create a model.", unreadable],
  ["breaks off in its plan", plan.slice(0, -2), unreadable],
  ["answers something else", '{"answer": 42}', { replyKey: "agentReply.cannotHandle", actionsCount: 0 }],
  ["sees no way", '{"feasible": false, "reason": "No printer"}', { reply: "No printer", actionsCount: 0 }],
];
for (const [what, reply, answer] of troubles) {
  test(`a model that ${what} changes nothing, and the user is told`, async () => {
    const { chat, model, library, countRuns } = await openChat({ timeoutMs: reply === silence ? 50 : undefined });
    model.answers("Create", reply);
    expect(await chat("Create one")).toEqual(answer);
    expect([library().length, countRuns()]).toEqual([1, 0]);
  });
}

test("nothing is begun for somebody who has stopped waiting", async () => {
  const program = await openChat();
  const { model, workflowEngine, library, countRuns } = program;
  const left = vi.fn();
  const address = await serveRoutes((app) => {
    app.use((_req, res, next) => next(void res.once("close", left)));
    registerChatRoute(app, program);
  });
  let answer = (_plan: string) => {};
  model.answers("Create", new Promise<string>((resolve) => (answer = resolve)));
  const planning = vi.spyOn(workflowEngine, "plan");

  const stop = new AbortController();
  const body = JSON.stringify({ message: "Create one" });
  const headers = { "Content-Type": "application/json" };
  const asked = fetch(`${address}/api/ai/chat`, { method: "POST", headers, body, signal: stop.signal });
  await vi.waitFor(() => expect(model.requests).toHaveLength(1));
  stop.abort();
  await expect(asked).rejects.toThrow();
  await vi.waitFor(() => expect(left).toHaveBeenCalled());
  answer(plan);
  expect(await planning.mock.results[0]!.value).toMatchObject({ feasible: true });
  await nextTurn();
  expect([library().length, countRuns()]).toEqual([1, 0]);
});

test("the assistant knows what it remembers, and remembers what it did", async () => {
  const memorySystem = createMemory();
  const { chat, proposes, model, askedOf } = await openChat({ memorySystem });
  proposes("count", [{ tool: "get_stats" }]);
  model.answers("Reply to the operation result", { status: 500 });
  memorySystem.recordEpisode.mockRejectedValueOnce(new Error("disk full"));
  const answer = await chat("Please remember that I count every day");
  expect(answer).toMatchObject({ replyKey: "agentReply.executed", replyArgs: [1], actionsCount: 1 });
  expect(askedOf()[0]![0]!.content).toContain("Likes PETG");
  expect(memorySystem.recordEpisode).toHaveBeenCalledWith(
    expect.objectContaining({ explicit: true, result: { actionsCount: 1 } }),
  );
  memorySystem.retrieveRelevant.mockRejectedValueOnce(new Error("no such table"));
  expect(await chat("count", { skipMemory: true })).toMatchObject({ actionsCount: 1 });
  expect(memorySystem.recordEpisode).toHaveBeenCalledTimes(1);
});
