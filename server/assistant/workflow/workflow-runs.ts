/*
 * Keeps workflow runs in SQLite, one row for a run, with the plan and the step states as JSON
 * text. Nothing is held in memory: reads parse the row anew, so changing a returned run has no
 * effect until it is saved. A save replaces the status and all step states at once and then emits
 * the progress computed from them. It doesn't look at the status already stored, so whoever must
 * not overwrite a cancelled run has to ask for that first.
 */
import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import type { EmitEvent } from "../../core/event-bus.ts";
import type { WorkflowPlan } from "./workflow-plan.ts";
import { summarizeWorkflowProgress, type WorkflowStepStates } from "./workflow-progress.ts";

export type RunStatus = "planning" | "pending" | "running" | "paused" | "done" | "failed" | "partial" | "cancelled";

/** A plan that was accepted, and how far it has come. */
export interface WorkflowRun {
  id: string;
  status: RunStatus;
  /** The JSON text of what was known before the first step. */
  inputContext: string;
  dag: WorkflowPlan;
  stepStates: WorkflowStepStates;
  createdAt: string;
  doneAt: string | null;
  /** What the user has asked for. */
  actorMessage: string;
}

/**
 * The input context isn't among the parsed columns: it stays text in the run as well, and the pass
 * parses it.
 */
type RunRow = Record<"dag" | "stepStates", string> & Omit<WorkflowRun, "dag" | "stepStates">;

export type WorkflowRuns = ReturnType<typeof createWorkflowRuns>;

export function hasEnded(status: RunStatus): boolean {
  return ["done", "failed", "partial", "cancelled"].includes(status);
}

/** The runs as they are kept. Each change of one is announced. */
export function createWorkflowRuns({ db, emitEvent }: { db: Database; emitEvent: EmitEvent }) {
  db.exec(`
    CREATE TABLE IF NOT EXISTS workflow_runs (
      id           TEXT PRIMARY KEY,
      status       TEXT DEFAULT 'planning',
      inputContext TEXT,
      dag          TEXT,
      stepStates   TEXT DEFAULT '{}',
      createdAt    TEXT DEFAULT (datetime('now')),
      doneAt       TEXT,
      actorMessage TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_wf_status ON workflow_runs(status, createdAt DESC);
  `);
  return { add, find, statusOf, list, listUnderWay, save };

  function add(actorMessage: string, dag: WorkflowPlan, inputContext: UnknownRecord): string {
    const id = randomUUID();
    db.prepare("INSERT INTO workflow_runs (id, inputContext, dag, actorMessage) VALUES (?, ?, ?, ?)").run(
      id,
      JSON.stringify(inputContext),
      JSON.stringify(dag),
      actorMessage,
    );
    // The row takes its status and states from the column defaults; the empty states here match
    // them. A plan of three steps is announced with three pending and 0 percent.
    announce({ id, dag }, "planning", {});
    return id;
  }

  function find(id: string): WorkflowRun | null {
    const row = db.prepare<[string], RunRow>("SELECT * FROM workflow_runs WHERE id = ?").get(id);
    return row ? fromRow(row) : null;
  }

  // Spares parsing the plan and the states, as a pass asks for this before its writes and events.
  // An unknown id gives undefined.
  function statusOf(id: string): RunStatus | undefined {
    return db.prepare<[string], RunStatus>("SELECT status FROM workflow_runs WHERE id = ?").pluck().get(id);
  }

  /** The newest runs first. */
  function list(limit: number): WorkflowRun[] {
    // Sorted by rowid because `createdAt` counts whole seconds, so runs added within the same
    // second would tie.
    return db
      .prepare<[number], RunRow>("SELECT * FROM workflow_runs ORDER BY rowid DESC LIMIT ?")
      .all(limit)
      .map(fromRow);
  }

  // Planned and paused runs are left out: they wait for the user, so they survive the cancelling
  // at the start of the program.
  function listUnderWay(): string[] {
    return db.prepare<[], string>("SELECT id FROM workflow_runs WHERE status IN ('pending', 'running')").pluck().all();
  }

  function save({ id, dag }: Pick<WorkflowRun, "id" | "dag">, status: RunStatus, states: WorkflowStepStates): void {
    // A run that goes on after it had ended keeps its old `doneAt` until it ends again. The flag
    // is turned into a number because better-sqlite3 doesn't bind booleans.
    db.prepare(`
      UPDATE workflow_runs
      SET status = :status, stepStates = :states, doneAt = iif(:hasEnded, datetime('now'), doneAt)
      WHERE id = :id
    `).run({ id, status, states: JSON.stringify(states), hasEnded: Number(hasEnded(status)) });
    announce({ id, dag }, status, states);
  }

  // Failed and skipped steps count as completed: of four steps, one done and one failed make 50
  // percent.
  function announce(run: Pick<WorkflowRun, "id" | "dag">, status: RunStatus, states: WorkflowStepStates): void {
    const progress = summarizeWorkflowProgress(run.dag.steps, states);
    emitEvent("workflow.progress", "agent", run.id, { runId: run.id, status, ...progress });
  }
}

function fromRow({ dag, stepStates, ...row }: RunRow): WorkflowRun {
  return { ...row, dag: JSON.parse(dag), stepStates: JSON.parse(stepStates) };
}
