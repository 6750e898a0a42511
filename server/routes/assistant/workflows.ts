/*
 * Lets tasks in plain words be run or simulated, and the runs that come of them be watched,
 * approved and cancelled. The state of the runs belongs to `workflowEngine`; the routes check the
 * request, pass it on and shape the answer. A single run is looked up through one helper that ends
 * the request with 404, except in the approval, where the engine gets the id directly.
 */
import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { interactiveUserOnly } from "../../access/caller.ts";
import type { MemoryServices } from "../../assistant/requests/episodes.ts";
import { countDone } from "../../assistant/requests/plan-start.ts";
import { runTask, simulateTask } from "../../assistant/requests/task-request.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyList, bodyText } from "../body-values.ts";

type Context = MemoryServices &
  Pick<RouteContext, "db" | "getModelById" | "languageModel" | "policyEngine" | "workflowEngine">;

/** Tasks in plain words, and the runs that come of them. */
export function registerWorkflowRoutes(app: Express, ctx: Context): void {
  const { workflowEngine } = ctx;
  const runs = "/api/workflow/runs";
  const one = `${runs}/:id`;

  app.post("/api/workflow/run", async ({ body }, res) => {
    const modelIds = (bodyList(body, "modelIds") ?? []).map(String);
    const [simulate, skipMemory] = [Boolean(body.simulate), Boolean(body.skipMemory)];
    res.json(await runTask(ctx, { message: requireMessage(body), modelIds, simulate, skipMemory }));
  });

  app.get(runs, (_req, res) => {
    res.json(workflowEngine.listRecentRuns());
  });

  app.get(one, ({ params }, res) => {
    res.json(requireRun(params.id));
  });

  app.get(`${one}/progress`, ({ params }, res) => {
    const { id: runId, status, progress } = requireRun(params.id);
    res.json({ runId, status, progress });
  });

  app.post(`${one}/approve`, interactiveUserOnly("approve an Agent workflow"), async ({ params, body }, res) => {
    const stepIds = bodyList(body, "stepIds") ?? [];
    const stepId = bodyText(body, "stepId");
    // A list of ids wins over a single one, so `{ stepId: "step_1" }` gives `["step_1"]`. A body
    // with neither gives an empty list, which stands for the steps that wait for a yes.
    const wanted = stepIds.length === 0 && stepId ? [stepId] : stepIds.map(String);
    const { approved, status, states } = await workflowEngine.approveSteps(String(params.id), wanted);
    const failed = Object.values(states).find((state) => state.status === "failed");
    // Without a failed step `reply` is undefined, and spreading it adds nothing; `ok` stays true,
    // as it speaks of the approval and not of the run.
    const reply = failed && { replyKey: "agentReply.error", replyArgs: [failed.error] };
    res.json({ ok: true, approved, status, actionsCount: countDone(states), ...reply });
  });

  app.post(`${one}/cancel`, ({ params }, res) => {
    const { id } = requireRun(params.id);
    res.json({ ok: true, ...workflowEngine.cancelRun(id) });
  });

  app.post("/api/workflow/simulate", async ({ body }, res) => {
    res.json(await simulateTask(ctx, requireMessage(body)));
  });

  app.post(`${one}/simulate`, ({ params }, res) => {
    // Works on the plan stored with the run rather than on a newly made one.
    res.json(workflowEngine.simulate(requireRun(params.id).dag));
  });

  function requireRun(id: unknown) {
    const run = workflowEngine.getRunStatus(String(id));
    if (!run) throw new Failure(404, "Run not found");
    return run;
  }
}

function requireMessage(body: Record<string, unknown>): string {
  const message = bodyText(body, "message");
  if (!message) throw new Failure(400, "message required");
  return message;
}
