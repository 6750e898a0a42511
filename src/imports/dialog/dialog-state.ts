import { createLateAnswerGuard } from "../../shell/late-answers.ts";
import type { TargetProject } from "../dropped-items.ts";
import type { DuplicateDecisions } from "../local-import.ts";

export type ImportMode = "upload" | "folder";
export type GroupingStrategy = "auto" | "single_project" | "file_per_asset";

/** What the import dialog is working on. All of its parts read and change this one record. */
export const dialogState = {
  mode: "upload" as ImportMode,
  /** The project that new assets join; null for one that is named after the folder, or none. */
  target: null as TargetProject | null,
  /** The earlier import that the next one completes. */
  retryOfRunId: null as string | null,
  uploadFiles: [] as File[],
  /** Those that were dropped together with the folders of the folder pane, and come in with them. */
  mixedFiles: [] as File[],
  /** What the user came to choose; anything else is refused when it is "eagle". */
  expectedSource: "auto" as "auto" | "folder" | "eagle",
  grouping: "auto" as GroupingStrategy,
  duplicateDecisions: {} as DuplicateDecisions,
  /** What "Import Now" does, and the pane that the plan leads back to. */
  plan: null as { confirm: () => Promise<void>; mode: ImportMode } | null,
  /** Whether folders are being imported, alone or with files. It goes on when the dialog is closed. */
  isRunning: false,
  /** Ends that import; null while it can't be stopped. */
  stop: null as (() => Promise<void>) | null,
};

const turns = createLateAnswerGuard();

/**
 * For work that the dialog waits for. The answer tells whether it is still wanted: it isn't once something later has
 * taken its turn or the dialog has been closed.
 */
export function takeTurn(): () => boolean {
  turns.forget();
  return turns.ask();
}

export function endTurns(): void {
  turns.forget();
}
