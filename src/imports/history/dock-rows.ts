import { isFinished, type ListedRun } from "./run-texts.ts";

/** Imports whose source stays where it is while they wait. */
const PAUSABLE: ReadonlySet<string> = new Set(["folder-scan", "mixed-local"]);
const MAX_ROWS = 4;

export type DockAction = "pause" | "resume" | "cancel" | "dismiss";

/** What goes on comes first; finished imports stay until they are dismissed. */
export function dockRuns(runs: readonly ListedRun[], dismissed: readonly string[]): ListedRun[] {
  const active = runs.filter((run) => !isFinished(run));
  const finished = runs.filter((run) => isFinished(run) && !dismissed.includes(run.runId));
  const listed = [...active, ...finished];
  const isFirst = ({ runId }: ListedRun, index: number) => listed.findIndex((run) => run.runId === runId) === index;
  return listed.filter(isFirst).slice(0, MAX_ROWS);
}

export function importDockActions(run: ListedRun): DockAction[] {
  if (isFinished(run)) return ["dismiss"];
  if (run.cancelRequested) return [];
  const canWait = PAUSABLE.has(run.entrypoint ?? "");
  if (canWait && run.status === "running") return ["pause", "cancel"];
  return canWait && run.status === "paused" ? ["resume", "cancel"] : ["cancel"];
}

/** How much of a run is done, in whole percents. */
export function runPercent(run: ListedRun): number {
  const total = Math.max(0, run.total ?? 0);
  if (total === 0) return isFinished(run) ? 100 : 0;
  return Math.min(100, Math.round((Math.max(0, run.processed ?? 0) / total) * 100));
}
