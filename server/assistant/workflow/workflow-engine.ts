import type { UnknownRecord } from "../../../common/exact-record.ts";
import type { CallLLM } from "../../ai/llm.ts";
import { type CompiledPlan, PlanCompiler } from "./plan-compiler.ts";
import { type PlannerServices, planWorkflow } from "./planner.ts";
import { readAhead } from "./reading-ahead.ts";
import { type PassEnd, type PassServices, runPass } from "./workflow-pass.ts";
import type { WorkflowPlan, WorkflowStep } from "./workflow-plan.ts";
import {
  FRESH_STATE,
  summarizeWorkflowProgress,
  type WorkflowStepState,
  type WorkflowStepStates,
} from "./workflow-progress.ts";
import { createWorkflowRuns, hasEnded, type RunStatus, type WorkflowRun, type WorkflowRuns } from "./workflow-runs.ts";

type Services = PlannerServices & PassServices;

/** Turns requests of the user into plans, and carries the accepted ones out. */
export class WorkflowEngine {
  readonly #services: Services;
  readonly #compiler: PlanCompiler;
  readonly #runs: WorkflowRuns;
  /** The passes under way, by their runs. */
  readonly #passes = new Map<string, Promise<unknown>>();

  constructor(services: Services) {
    this.#services = services;
    this.#compiler = new PlanCompiler(services.db, services.builtinTools);
    this.#runs = createWorkflowRuns(services);
  }

  plan(userMessage: string, inputContext: UnknownRecord, callLLM: CallLLM): Promise<WorkflowPlan> {
    return planWorkflow(this.#services, userMessage, inputContext, callLLM);
  }

  compilePlan(plan: WorkflowPlan): CompiledPlan {
    return this.#compiler.compile(plan);
  }

  /** What would become of a plan. */
  simulate(plan: WorkflowPlan) {
    const { steps } = plan;
    const { ok, errors, warnings } = this.compilePlan(plan);
    const simulation = steps.map((step) => {
      const { id, tool, description, retryPolicy, dependsOn } = step;
      const risk = this.#services.policyEngine.getRiskLevel(tool);
      const requiresApproval = step.requiresApproval || risk === "L3";
      return { id, tool, description, risk, requiresApproval, retryPolicy, dependsOn, wouldBlock: !ok };
    });
    return {
      feasible: ok,
      compileErrors: errors,
      compileWarnings: warnings,
      totalSteps: steps.length,
      criticalSteps: steps.filter(({ critical }) => critical).length,
      approvalRequired: simulation.some(({ requiresApproval }) => requiresApproval),
      estimatedTools: [...new Set(steps.map(({ tool }) => tool))],
      simulation,
    };
  }

  /** Finds out what the steps of a plan are about before anything happens, so that the user can be told and agree to it. */
  readAhead(plan: WorkflowPlan, inputContext: UnknownRecord): Promise<(step: WorkflowStep) => WorkflowStep> {
    return readAhead(this.#services, plan, inputContext);
  }

  /** Keeps a plan, to be executed now or approved later; answers the id of its run. */
  createRun(userMessage: string, plan: WorkflowPlan, inputContext: UnknownRecord): string {
    return this.#runs.add(userMessage, plan, inputContext);
  }

  /** Carries a run out until it ends or waits for the user. */
  execute(runId: string): Promise<PassEnd> {
    return this.#inTurn(runId, () => this.#pass(this.#requireRun(runId)));
  }

  /**
   * Carries a run on with the user's yes to some steps, or to all that need one. Nothing is done twice: what is done stays
   * so, and a yes that comes while the run is under way only counts for steps that still wait for it afterwards.
   */
  async approveSteps(runId: string, stepIds: readonly string[] = []): Promise<PassEnd & { approved: number }> {
    const { steps } = this.#requireRun(runId).dag;
    const wanted = stepIds.length > 0 ? stepIds : steps.filter((step) => step.requiresApproval).map(({ id }) => id);
    const unknown = wanted.find((id) => !steps.some((step) => step.id === id));
    if (unknown !== undefined) throw new Error(`Step not found: ${unknown}`);

    const isUnderWay = this.#passes.has(runId);
    return this.#inTurn(runId, async () => {
      const run = this.#requireRun(runId);
      const approved = wanted.filter((id) => {
        const { status } = stateOf(run, id);
        return isUnderWay ? status === "pending" || status === "paused" : status !== "done";
      });
      if (approved.length === 0 && run.status !== "planning") {
        return { approved: 0, status: run.status, states: run.stepStates };
      }
      const stepStates = changeStates(run, approved, (state) => ({ ...state, status: "pending", humanApproved: true }));
      this.#runs.save(run, "pending", stepStates);
      return { approved: approved.length, ...(await this.#pass({ ...run, stepStates })) };
    });
  }

  /** Ends a run. A tool that runs at the moment can't be stopped, and what is done isn't taken back. */
  cancelRun(runId: string): { status: RunStatus; alreadyTerminal: boolean } {
    const run = this.#requireRun(runId);
    if (hasEnded(run.status)) return { status: run.status, alreadyTerminal: true };
    const ids = run.dag.steps.map(({ id }) => id);
    const isOver = ({ status }: WorkflowStepState) => ["done", "failed", "skipped"].includes(status);
    const states = changeStates(run, ids, (state) => (isOver(state) ? state : { ...state, status: "cancelled" }));
    const status = "cancelled";
    this.#runs.save(run, status, states);
    this.#services.emitEvent("workflow.completed", "agent", runId, { runId, status });
    return { status, alreadyTerminal: false };
  }

  /** For the start of the program: nobody carries on what the previous one has left in the middle. */
  cancelInterruptedRuns(): void {
    for (const id of this.#runs.listUnderWay()) this.cancelRun(id);
  }

  getRunStatus(runId: string) {
    const run = this.#runs.find(runId);
    return run && { ...run, progress: progressOf(run) };
  }

  /** The newest runs first. */
  listRecentRuns(limit = 20) {
    return this.#runs.list(limit).map((run) => {
      const { id, status, actorMessage, createdAt, doneAt } = run;
      return { id, status, actorMessage, createdAt, doneAt, progress: progressOf(run) };
    });
  }

  #pass(run: WorkflowRun): Promise<PassEnd> {
    return runPass({ ...this.#services, runs: this.#runs }, run);
  }

  #requireRun(runId: string): WorkflowRun {
    const run = this.#runs.find(runId);
    if (!run) throw new Error("Run not found");
    return run;
  }

  /** Two passes over one run would do its work twice. */
  async #inTurn<End>(runId: string, pass: () => Promise<End>): Promise<End> {
    while (this.#passes.has(runId)) await this.#passes.get(runId);
    const underWay = pass();
    this.#passes.set(
      runId,
      underWay.catch(() => {}), // its failure is for those who have asked for it
    );
    try {
      return await underWay;
    } finally {
      this.#passes.delete(runId);
    }
  }
}

function stateOf({ stepStates }: WorkflowRun, stepId: string): WorkflowStepState {
  return stepStates[stepId] ?? FRESH_STATE;
}

function changeStates(
  run: WorkflowRun,
  stepIds: readonly string[],
  change: (state: WorkflowStepState) => WorkflowStepState,
): WorkflowStepStates {
  return { ...run.stepStates, ...Object.fromEntries(stepIds.map((id) => [id, change(stateOf(run, id))])) };
}

function progressOf({ dag, stepStates }: WorkflowRun) {
  return summarizeWorkflowProgress(dag.steps, stepStates);
}
