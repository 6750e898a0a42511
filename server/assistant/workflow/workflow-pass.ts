/*
 * Carries one run forward in rounds: it picks the pending steps whose dependencies are over, runs
 * them side by side, waits for the whole round and looks again. The steps of a round share one map
 * of states; a change goes into the map first and then, with the run's status, into the database.
 * Cancelling arrives from outside through that stored status, so it is read afresh before writes
 * and events. The caller must keep a second pass off the same run, since each would write its own
 * map over the other's.
 */
import { recordOrEmpty } from "../../../common/exact-record.ts";
import type { EmitEvent } from "../../core/event-bus.ts";
import { keepTrace } from "./run-records.ts";
import { resolveArguments } from "./step-arguments.ts";
import { createStepTools, type ToolServices } from "./step-tools.ts";
import type { WorkflowStep } from "./workflow-plan.ts";
import { FRESH_STATE, type StepStatus, type WorkflowStepState, type WorkflowStepStates } from "./workflow-progress.ts";
import type { RunStatus, WorkflowRun, WorkflowRuns } from "./workflow-runs.ts";

export interface PassServices extends ToolServices {
  emitEvent: EmitEvent;
}

/** How a run stands once nothing of it goes on any more. */
export interface PassEnd {
  status: RunStatus;
  states: WorkflowStepStates;
}

/**
 * Carries a run on until it ends or waits for the user. Steps whose turn it is run side by side. When the run is cancelled
 * meanwhile, no further tool is called, and nothing more is written or told of it.
 */
export async function runPass(services: PassServices & { runs: WorkflowRuns }, run: WorkflowRun): Promise<PassEnd> {
  const { db, emitEvent, runs } = services;
  const { steps } = run.dag;
  const context = recordOrEmpty(JSON.parse(run.inputContext));
  const stored = new Map(Object.entries(run.stepStates));
  const states = new Map(steps.map(({ id }) => [id, stored.get(id) ?? FRESH_STATE]));
  // The hour for the tools starts here, so a run that goes on after an approval gets a new one.
  const { runTool, compensate } = createStepTools(services, { runId: run.id, isCancelled, argumentsOf, tell });

  save("running");
  if (run.status !== "paused") tell("started", { totalSteps: steps.length }); // else everybody knows the run already
  // With B and C both depending on A, the rounds are A, then B and C, then none. A step that has
  // had its turn is no longer pending, which is what brings the loop to its end.
  for (;;) {
    const ready = steps.filter(isReady);
    await allEnded(ready.map(runStep));
    if (isCancelled()) return { status: "cancelled", states: runs.find(run.id)!.stepStates };
    // Has to come before the check for an empty round: a paused step isn't pending, so further
    // rounds would pass it by and close the run as partial or failed.
    if (isAny("paused")) return end("paused");
    if (ready.length === 0) return finish();
  }

  // A dependency that names no step of the plan counts as not over; a step with one can't start,
  // and stays pending unless a failure skips it.
  function isReady({ id, dependsOn }: WorkflowStep): boolean {
    const isOver = (dependency: string) => ["done", "skipped"].includes(states.get(dependency)?.status ?? "");
    return states.get(id)!.status === "pending" && dependsOn.every(isOver);
  }

  async function runStep(step: WorkflowStep): Promise<void> {
    const { id: stepId, tool, description, args } = step;
    const { humanApproved: isApproved = false, attempts } = states.get(stepId)!;
    if (step.requiresApproval && !isApproved) {
      change(stepId, { status: "paused" });
      tell("paused_for_approval", { stepId, description, args });
      return;
    }
    // An approval can set a failed step back to pending with its old error still in place, so that
    // is cleared here.
    change(stepId, { status: "running", error: null });
    tell("step_started", { stepId, tool, description });
    const toolEnd = await runTool(step);
    // An answer that arrives after cancelling is dropped here too, and a failure then isn't
    // compensated.
    if (!toolEnd || isCancelled()) return;
    if ("output" in toolEnd) {
      const { output } = toolEnd;
      change(stepId, { status: "done", output, attempts: attempts + 1 });
      tell("step_done", { stepId, outputKeys: Object.keys(recordOrEmpty(output)) });
      return;
    }
    const { error, wasCalled } = toolEnd;
    if (wasCalled) await compensate(step, { isApproved });
    // Touches the map alone; the change on the next line saves the skipped steps and the failed
    // one in a single write.
    skipWhatFollows(stepId);
    change(stepId, { status: "failed", error });
    tell("step_failed", { stepId, error });
  }

  // Runs inside the try blocks of the step tools, once per attempt. A mismatch therefore counts as
  // a failed try of the step, and during a compensation it is merely logged.
  function argumentsOf({ args, agreedIds = {} }: WorkflowStep) {
    const resolved = resolveArguments(args, { context, outputOf: (stepId) => states.get(stepId)?.output });
    const hasChanged = Object.entries(agreedIds).some(([name, agreed]) => !isSameJson(resolved[name], agreed));
    if (hasChanged) throw new Error("What this step is about has changed since you were asked. Please ask again.");
    return resolved;
  }

  /** What builds on a failed step can't run any more, nor can what builds on that. */
  function skipWhatFollows(failedId: string): void {
    for (const { id, dependsOn } of steps) {
      const state = states.get(id)!;
      if (state.status !== "pending" || !dependsOn.includes(failedId)) continue;
      // Marked before going deeper, so that steps depending on each other in a circle end the
      // recursion.
      states.set(id, { ...state, status: "skipped" });
      skipWhatFollows(id);
    }
  }

  function change(stepId: string, fields: Partial<WorkflowStepState>): void {
    states.set(stepId, { ...states.get(stepId)!, ...fields });
    save(fields.status === "paused" ? "paused" : "running");
  }

  // One failed step outweighs the rest. Done and skipped steps together give "done"; one that is
  // still pending makes it "partial".
  function finish(): PassEnd {
    const isOver = [...states.values()].every(({ status }) => status === "done" || status === "skipped");
    const ended = end(isAny("failed") ? "failed" : isOver ? "done" : "partial");
    tell("completed", { status: ended.status });
    keepTrace(db, { ...run, status: ended.status, stepStates: ended.states });
    return ended;
  }

  function end(status: RunStatus): PassEnd {
    save(status);
    return { status, states: Object.fromEntries(states) };
  }

  function isAny(wanted: StepStatus): boolean {
    return [...states.values()].some(({ status }) => status === wanted);
  }

  function isCancelled(): boolean {
    return runs.statusOf(run.id) === "cancelled";
  }

  // Without the check, a step that comes back late would overwrite the cancelled status and bring
  // the run back to life.
  function save(status: RunStatus): void {
    if (!isCancelled()) runs.save(run, status, Object.fromEntries(states));
  }

  function tell(event: string, payload: object): void {
    if (!isCancelled()) emitEvent(`workflow.${event}`, "agent", run.id, { runId: run.id, ...payload });
  }
}

function isSameJson(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}

/** Waits until nothing goes on any more, and only then fails if something has. */
async function allEnded(steps: readonly Promise<void>[]): Promise<void> {
  // Without this wait the first failure would end the pass while other steps still run, and the
  // engine would let the next pass over the run begin.
  await Promise.allSettled(steps);
  await Promise.all(steps);
}
