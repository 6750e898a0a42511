import type { Database } from "better-sqlite3";
import { recordOrEmpty } from "../../../common/exact-record.ts";
import type { WorkflowRun } from "./workflow-runs.ts";

/** What one of these tries has answered earlier; null for nothing. */
export function readKeptOutput(db: Database, tryKeys: readonly string[]): unknown {
  const text = db
    .prepare<[string], string>(`
      SELECT result_json FROM step_idempotency
      WHERE idempotency_key IN (SELECT value FROM json_each(?)) AND result_json <> 'null'
    `)
    .pluck()
    .get(JSON.stringify(tryKeys));
  return JSON.parse(text ?? "null");
}

/** Keeps what a try has answered, so that the step never does its work twice. */
export function keepOutput(db: Database, tryKey: string, output: unknown): void {
  warnOfFailure("output", () =>
    db
      .prepare("INSERT OR IGNORE INTO step_idempotency (idempotency_key, result_json, created_at) VALUES (?, ?, ?)")
      .run(tryKey, JSON.stringify(output ?? null), Date.now()),
  );
}

/** Notes what a run has done, once. */
export function keepTrace(db: Database, run: Pick<WorkflowRun, "id" | "dag" | "status" | "stepStates">): void {
  const { id, dag, status, stepStates } = run;
  const calls = dag.steps.map((step) => {
    const { status: stepStatus, attempts } = stepStates[step.id]!;
    return { tool: step.tool, stepId: step.id, status: stepStatus, attempts };
  });
  const versions = dag.steps.flatMap((step) => {
    const output = recordOrEmpty(stepStates[step.id]!.output);
    return output.versionId ? [`asset://vault/${output.id || step.id}`] : [];
  });
  warnOfFailure("trace", () =>
    db
      .prepare(`
        INSERT OR IGNORE INTO agent_traces (id, trigger_type, plugin_calls, created_version_ids, final_state, created_at)
        VALUES (?, 'workflow', ?, ?, ?, ?)
      `)
      .run(id, JSON.stringify(calls), JSON.stringify(versions), status, Date.now()),
  );
}

/** The work itself is done by then: a record that can't be written doesn't undo it. */
function warnOfFailure(what: "output" | "trace", write: () => void): void {
  try {
    write();
  } catch (error) {
    console.warn(`[Workflow] ${what} write failed:`, (error as Error).message);
  }
}
