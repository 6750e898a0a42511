import type { WorkflowStep } from "./workflow-plan.ts";

export type StepStatus = "pending" | "running" | "paused" | "done" | "failed" | "skipped" | "cancelled";

/** How a step of a run stands. */
export interface WorkflowStepState {
  status: StepStatus;
  /** What the tool has answered. */
  output: unknown;
  error: string | null;
  /** How often the step has come to a good end. */
  attempts: number;
  /** The user has said yes to it, which holds for good. */
  humanApproved?: true;
}

/** By the ids of the steps; one without a state is pending. */
export type WorkflowStepStates = Readonly<Record<string, WorkflowStepState>>;

export const FRESH_STATE: WorkflowStepState = { status: "pending", output: null, error: null, attempts: 0 };

/** How far a run has come. */
export function summarizeWorkflowProgress(steps: readonly WorkflowStep[], states: WorkflowStepStates) {
  const idsOf = (...wanted: StepStatus[]) =>
    steps.map(({ id }) => id).filter((id) => wanted.includes(states[id]?.status ?? "pending"));
  const totalSteps = steps.length;
  const completedSteps = idsOf("done", "failed", "skipped").length;
  const isComplete = completedSteps === totalSteps;
  return {
    totalSteps,
    completedSteps,
    successfulSteps: idsOf("done").length,
    failedSteps: idsOf("failed").length,
    skippedSteps: idsOf("skipped").length,
    runningSteps: idsOf("running").length,
    pausedSteps: idsOf("paused").length,
    pendingSteps: idsOf("pending", "cancelled").length,
    percent: totalSteps === 0 ? 100 : Math.round((completedSteps / totalSteps) * 100),
    isComplete,
    currentStepIds: idsOf("running", "paused"),
    pendingStepIds: idsOf("pending"),
  };
}
