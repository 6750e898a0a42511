/*
 * Runs workflows through their routes with a language model whose plans the tests dictate and a
 * `work` tool that they can slow down, fail or count. A test usually proposes steps, posts the
 * task, approves or cancels the run by its id, and then compares the answers with the step states
 * and events. What is held here is that changes wait for a yes, that approved work isn't done
 * twice, and that cancelling, failing and running out of time stop what follows.
 */
import { afterEach, expect, test, vi } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { openAssistant } from "../../../testing/assistant.ts";
import type { BuiltinTool } from "../../assistant/tools/builtin-tool.ts";
import { registerWorkflowRoutes } from "./workflows.ts";

afterEach(() => {
  // `letHoursPass` and the faked `Date` change clocks for the tests that come after as well;
  // without this they would start hours ahead.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

type Steps = Parameters<Awaited<ReturnType<typeof openAssistant>>["proposes"]>[1];

/** `work` is a tool that needs the user's yes. */
async function openWorkflows(work: BuiltinTool["run"] = () => ({ worked: true }), more = {}) {
  // Wrapped in a spy so that tests can count its calls and queue up failures before its usual
  // answer.
  const tool = vi.fn(work);
  const program = await openAssistant(registerWorkflowRoutes, { tools: { work: tool, ...more } });
  const { ask, proposes, events } = program;
  return {
    ...program,
    tool,
    async run(steps: Steps) {
      // The plan has to be laid down under the same message before the task is posted, as the
      // request asks the model for it.
      proposes("Do it", steps);
      return (await ask("POST /api/workflow/run", { message: "Do it" })).body;
    },
    approve: async (runId: string, body = {}) => (await ask(`POST /api/workflow/runs/${runId}/approve`, body)).body,
    cancel: async (runId: string) => (await ask(`POST /api/workflow/runs/${runId}/cancel`)).body,
    // The run's own status comes first, then those of its steps in order, as in `["paused",
    // "done", "paused"]`.
    statesOf: async (runId: string) => {
      const { status, stepStates } = (await ask(`GET /api/workflow/runs/${runId}`)).body;
      return [status, ...Object.values<{ status: string }>(stepStates).map((state) => state.status)];
    },
    told: () =>
      events.map(([type]) => type).filter((type) => type.startsWith("workflow.") && type !== "workflow.progress"),
  };
}

function letHoursPass(hours: number): void {
  // The extra millisecond takes the clock past a limit of exactly that many hours: one hour gives
  // 3,600,001 ms. From then on `performance.now` stands still at that value.
  const later = performance.now() + hours * 3_600_000 + 1;
  vi.spyOn(performance, "now").mockReturnValue(later);
}

/** A tool that is in the middle of its work until it may end. */
function createSlowTool() {
  let end = () => {};
  // The promise runs its function at once, so `end` is the real one before anybody can call it.
  // The calls of `work` share this promise, so once it has ended, later calls finish without
  // waiting for anything.
  const ended = new Promise<void>((done) => {
    end = done;
  });
  return { end: () => end(), work: () => ended.then(() => ({ worked: true })) };
}

test("a harmless task is done at once, each step with what the one before has answered", async () => {
  const { db, run, ask } = await openWorkflows();
  // `$step_0.name` and `$step_0.code` stand for fields of the first step's answer, and `dependsOn`
  // makes the second step wait for it.
  const steps = [
    { tool: "create_model", args: { name: "Dragon" } },
    { tool: "create_model", args: { name: "$step_0.name", tags: ["$step_0.code"] }, dependsOn: ["step_0"] },
  ];
  const done = await run(steps);
  expect(done).toMatchObject({ ok: true, status: "done", actionsCount: 2, replyKey: "agentReply.executed" });
  const models = db.prepare("SELECT name, code, tags FROM models ORDER BY rowid").raw().all() as string[][];
  expect(models[1]).toEqual(["Dragon", expect.any(String), JSON.stringify([models[0]![1]])]);
  expect((await ask("GET /api/workflow/runs")).body).toMatchObject([
    { id: done.runId, status: "done", actorMessage: "Do it", progress: { percent: 100, isComplete: true } },
  ]);
});

test("a change waits for the user, whom no plug-in can stand in for", async () => {
  const { run, approve, ask, runPlugin, tool, statesOf } = await openWorkflows();
  const { runId, ...question } = await run([{ tool: "work" }]);
  expect(question).toMatchObject({ ok: false, needsConfirm: true, approvalStepIds: ["step_0"], affectedCount: 1 });
  const { body: preview } = await ask(`POST /api/workflow/runs/${runId}/simulate`);
  expect(preview).toMatchObject({ feasible: true, approvalRequired: true, estimatedTools: ["work"] });
  // Even a plug-in with the permission for agent tools gets 403, and the run stays in planning.
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: ["agent:tools"] });
  expect(await askAsPlugin(`POST /api/workflow/runs/${runId}/approve`, {})).toMatchObject({ status: 403 });
  expect(await statesOf(runId)).toEqual(["planning"]);
  expect(tool).not.toHaveBeenCalled();

  // The hour in which tools may be called counts from the approval, not from the plan, so two
  // hours of waiting do no harm.
  letHoursPass(2); // the user may take a long time
  expect(await approve(runId, { stepIds: question.approvalStepIds })).toEqual({
    ok: true,
    approved: 1,
    status: "done",
    actionsCount: 1,
  });
});

test("who says yes several times gets the work done once", async () => {
  const slow = createSlowTool();
  const { run, approve, tool } = await openWorkflows(slow.work);
  const { runId } = await run([{ tool: "work" }]);
  // One yes takes the step; the other two find nothing left to approve but still wait for the run
  // and report its end.
  const approvals = [approve(runId), approve(runId), approve(runId, { stepId: "step_0" })];
  await vi.waitFor(() => expect(tool).toHaveBeenCalled());
  slow.end();
  const answers = await Promise.all(approvals);
  expect(answers.map(({ approved, status }) => [approved, status]).sort()).toEqual([
    [0, "done"],
    [0, "done"],
    [1, "done"],
  ]);
  expect(await approve(runId)).toMatchObject({ approved: 0, actionsCount: 1 });
  expect(tool).toHaveBeenCalledTimes(1);
});

test("of two steps, each runs with its own yes, also when both come at once", async () => {
  const { run, approve, tool } = await openWorkflows();
  const { runId } = await run([{ tool: "work" }, { tool: "work" }]);
  const answers = await Promise.all(["step_0", "step_1"].map((stepId) => approve(runId, { stepId })));
  // Whichever yes is worked off first leaves the other step waiting and reports a pause; the
  // second one finishes the run.
  expect(answers.map(({ approved, status }) => [approved, status]).sort()).toEqual([
    [1, "done"],
    [1, "paused"],
  ]);
  expect(await approve(runId, { stepId: "step_0" })).toMatchObject({ approved: 0, status: "done" });
  expect(tool).toHaveBeenCalledTimes(2);
});

test("a cancelled run ends with the tool that runs at the moment, whoever else has said yes meanwhile", async () => {
  const slow = createSlowTool();
  const { run, approve, cancel, tool, statesOf, told } = await openWorkflows(slow.work);
  const { runId } = await run([{ tool: "work" }, { tool: "work", dependsOn: ["step_0"] }]);
  const approvals = [approve(runId), approve(runId)];
  await vi.waitFor(() => expect(tool).toHaveBeenCalled());
  expect(await cancel(runId)).toEqual({ ok: true, status: "cancelled", alreadyTerminal: false });
  slow.end();
  expect(await Promise.all(approvals)).toMatchObject([{ status: "cancelled" }, { status: "cancelled" }]);
  // The first step counts as cancelled although its tool has returned, and the second never
  // starts, as the single `workflow.step_started` event shows.
  expect(await statesOf(runId)).toEqual(["cancelled", "cancelled", "cancelled"]);
  expect(tool).toHaveBeenCalledTimes(1);
  expect(told()).toEqual(["workflow.started", "workflow.step_started", "workflow.completed"]);
  expect(await cancel(runId)).toMatchObject({ alreadyTerminal: true });
});

test("who takes a cancelled run up again doesn't get done twice what was done by then", async () => {
  const slow = createSlowTool();
  const { run, approve, cancel, tool } = await openWorkflows(slow.work);
  // The first try fails, so the cancelling falls into the second try, which is held open.
  tool.mockRejectedValueOnce(new Error("busy"));
  const { runId } = await run([{ tool: "work", retryPolicy: { maxAttempts: 2, backoffMs: 1 } }]);
  const approval = approve(runId);
  await vi.waitFor(() => expect(tool).toHaveBeenCalledTimes(2), 60_000);
  await cancel(runId);
  slow.end();
  expect(await approval).toMatchObject({ status: "cancelled" });
  // The answer of the try that ended after the cancelling is kept: the new yes finishes the run
  // with the tool still at two calls.
  expect(await approve(runId)).toMatchObject({ approved: 1, status: "done" });
  expect(tool).toHaveBeenCalledTimes(2);
});

test("a run that waits in its middle goes on as the same run", async () => {
  const { run, approve, told, statesOf } = await openWorkflows();
  // `get_stats` runs without a yes elsewhere, so here `requiresApproval` is what makes the run
  // pause after its first step.
  const { runId, status } = await run([
    { tool: "create_model", args: { name: "Dragon" } },
    { tool: "get_stats", requiresApproval: true, dependsOn: ["step_0"] },
  ]);
  expect(status).toBe("paused");
  expect(await statesOf(runId)).toEqual(["paused", "done", "paused"]);
  expect(await approve(runId, { stepId: "step_1" })).toMatchObject({ approved: 1, status: "done", actionsCount: 2 });
  expect(told().filter((type) => type === "workflow.started")).toHaveLength(1);
});

test("a step is tried as often as it may be, with growing pauses", async () => {
  const { run, approve, tool, events } = await openWorkflows();
  tool.mockRejectedValueOnce(new Error("busy")).mockRejectedValueOnce(new Error("busy"));
  const retryPolicy = { maxAttempts: 9, backoff: "exponential", backoffMs: 1 };
  const { runId } = await run([{ tool: "work", retryPolicy }]);
  expect(await approve(runId)).toMatchObject({ status: "done" });
  const retries = events.filter(([type]) => type === "workflow.step_retrying").map(([, payload]) => payload);
  // The wished 9 tries are cut to 5, and the pause doubles from 1 ms to 2 ms; the third call
  // succeeds.
  expect(retries).toMatchObject([
    { attempt: 1, maxTries: 5, delay: 1, error: "busy" },
    { attempt: 2, delay: 2 },
  ]);
  expect(tool).toHaveBeenCalledTimes(3);
});

test("what builds on a failed step is skipped, also when a tool only says that it came in vain", async () => {
  const { run, statesOf } = await openWorkflows();
  // The first step names an asset that isn't there; the third depends on it just through the
  // second, and the fourth on nothing, so it alone is done.
  const { runId, actionsCount } = await run([
    { tool: "asset.analyze", args: { assetId: "none" } },
    { tool: "get_stats", dependsOn: ["step_0"] },
    { tool: "get_stats", dependsOn: ["step_1"] },
    { tool: "get_stats" },
  ]);
  expect(await statesOf(runId)).toEqual(["failed", "failed", "skipped", "skipped", "done"]);
  expect(actionsCount).toBe(1);
});

const failing = { tool: "create_model", args: { id: "a" } }; // without a name
/**
 * Each row gives the end of the test's name, the step to fail, how often `tidy` must be called,
 * and a tool pattern that the user has approved beforehand.
 */
const compensations: [what: string, step: Steps[number], times: number, rule?: string][] = [
  ["isn't run unasked", { ...failing, compensationTool: "tidy" }, 0],
  ["is run when the user lets it run by itself", { ...failing, compensationTool: "tidy" }, 1, "tidy"],
  ["is run when the user has agreed to a step as risky", { tool: "work", compensationTool: "tidy" }, 1],
  [
    "never deletes when the user has agreed to a change",
    { tool: "work", args: { id: "a" }, compensationTool: "delete_model" },
    0,
  ],
];
for (const [what, step, times, rule] of compensations) {
  test(`what tidies up after a failed step ${what}`, async () => {
    const tidy = vi.fn(() => ({ tidied: true }));
    const fail = () => Promise.reject(new Error("broken"));
    const { db, run, approve, told } = await openWorkflows(fail, { tidy });
    addAsset(db, { id: "a" });
    if (rule) db.prepare("INSERT INTO user_autonomy_settings (tool_pattern, auto_approve) VALUES (?, 1)").run(rule);
    const { runId, needsConfirm } = await run([step]);
    // `create_model` fails within the first request, while `work` has to be approved before it can
    // fail.
    if (needsConfirm) expect(await approve(runId)).toMatchObject({ status: "failed" });
    expect(tidy).toHaveBeenCalledTimes(times);
    expect(told().filter((type) => type === "workflow.step_compensated")).toHaveLength(times);
    // Shows that the asset outlives even a step whose compensation is `delete_model`, which the
    // count of `tidy` can't tell.
    expect(db.prepare("SELECT deleted FROM models").pluck().all()).toEqual([0]);
  });
}

test("after an hour no further tool is called, and nothing is tidied up after one that wasn't", async () => {
  const tidy = vi.fn(() => ({ tidied: true }));
  const takeLong = () => {
    // The hour passes inside the first step: its answer still counts, but the next call comes too
    // late.
    letHoursPass(1);
    return { worked: true };
  };
  const { run, approve, tool, ask } = await openWorkflows(takeLong, { tidy });
  const { runId } = await run([{ tool: "work" }, { tool: "work", dependsOn: ["step_0"], compensationTool: "tidy" }]);
  expect(await approve(runId)).toMatchObject({ status: "failed", actionsCount: 1 });
  const { stepStates } = (await ask(`GET /api/workflow/runs/${runId}`)).body;
  expect(stepStates.step_1.error).toBe("Capability token denied: token_expired");
  expect(tool).toHaveBeenCalledTimes(1);
  // The second step failed before its tool was called, so there is nothing to compensate.
  expect(tidy).not.toHaveBeenCalled();
});

test("a clock that is set meanwhile keeps no tool from being called", async () => {
  // `Date` is put two hours ahead while `performance.now` goes on as before, so a time limit
  // measured by `Date` would fail this test. `useFakeTimers` returns a truthy value, which makes
  // the tool answer with the object after `&&`.
  const setClock = () => vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 3_600_000 }) && { worked: true };
  const { run, approve } = await openWorkflows(setClock);
  const { runId } = await run([{ tool: "work" }, { tool: "work", dependsOn: ["step_0"] }]);
  expect(await approve(runId)).toMatchObject({ status: "done", actionsCount: 2 });
});

test("runs that the end of the program has cut off are over at the next start", async () => {
  const { db, run, workflowEngine, statesOf } = await openWorkflows();
  const { runId } = await run([{ tool: "work" }, { tool: "work" }]);
  // Puts the run into the state of a program that ended in its middle: one step done and no state
  // at all for the second.
  db.exec(`UPDATE workflow_runs SET status = 'running', stepStates = '{"step_0":{"status":"done"}}'`);
  workflowEngine.cancelInterruptedRuns();
  // What was done stays done; the step without a state becomes cancelled like the run.
  expect(await statesOf(runId)).toEqual(["cancelled", "done", "cancelled"]);
});

const refusals: [request: string, body: object, status: number, error: string][] = [
  ["POST /api/workflow/run", {}, 400, "message required"],
  ["POST /api/workflow/simulate", { message: "" }, 400, "message required"],
  ["GET /api/workflow/runs/none", {}, 404, "Run not found"],
  ["POST /api/workflow/runs/none/cancel", {}, 404, "Run not found"],
  ["POST /api/workflow/runs/none/approve", {}, 500, "Run not found"],
];
test("what can't be done is refused", async () => {
  const { ask, run, approve } = await openWorkflows();
  for (const [request, body, status, error] of refusals) {
    const answer = await ask(request, request.startsWith("GET") ? undefined : body);
    expect(answer).toMatchObject({ status, body: { error } });
  }
  const { runId } = await run([{ tool: "work" }]);
  expect(await approve(runId, { stepIds: ["step_9"] })).toEqual({ error: "Step not found: step_9" });
});

test("a task is only looked at, or refused when its plan can't work, and nothing of it is kept", async () => {
  const { ask, run, proposes, model } = await openWorkflows();
  // Faults of the plan are gathered over its steps into a single message, and no step of it runs.
  expect(await run([{ tool: "fly" }, { tool: "get_model", args: { id: "$step_7.id" } }])).toEqual({
    ok: false,
    replyKey: "agentReply.compileFailed",
    replyArgs: ['Step "step_0": unknown tool "fly"; Step "step_1" arg "id" references unknown step "$step_7"'],
    actionsCount: 0,
    compileWarnings: [],
  });
  // `delete_model` comes out at risk L3, yet the simulation says that it wouldn't be blocked, just
  // approved first.
  proposes("Do it", [{ tool: "delete_model", args: { id: "a" }, critical: true }]);
  const simulation = {
    feasible: true,
    criticalSteps: 1,
    approvalRequired: true,
    simulation: [{ risk: "L3", wouldBlock: false }],
  };
  expect((await ask("POST /api/workflow/simulate", { message: "Do it" })).body).toMatchObject(simulation);
  expect((await ask("POST /api/workflow/run", { message: "Do it", simulate: true })).body).toMatchObject({
    ok: true,
    simulation,
  });
  model.answers("Do it", '{"feasible": false, "reason": "No printer"}');
  expect((await ask("POST /api/workflow/simulate", { message: "Do it" })).body).toEqual({
    feasible: false,
    reason: "No printer",
  });
  // Neither the refused plan, the simulations nor the infeasible task has left a run behind.
  expect((await ask("GET /api/workflow/runs")).body).toEqual([]);
});
