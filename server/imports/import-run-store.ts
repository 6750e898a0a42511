import { randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import { Failure } from "../../common/failure.ts";
import { requiredIdentifier } from "../../common/import-contract-values.ts";
import {
  canonicalImportOutcome,
  IMPORT_RUN_CONTRACT,
  type ImportPlan,
  type ImportReceipt,
  type ImportRunStatus,
  normalizeImportPlan,
  normalizeImportReceipt,
} from "../../common/import-contracts.ts";
import { changeWithSpareRoom } from "../db/spare-room.ts";
import {
  type ImportRunItem,
  type ListedImportRun,
  type RunRow,
  type StoredImportRun,
  toListedRun,
  toStoredRun,
} from "./import-run-record.ts";
import { holdsPrivateData } from "./private-text.ts";

/** What became of one unit, in the words of any road. A unit that isn't in the run's plan is passed over. */
export interface ReportedOutcome {
  itemId?: string;
  key?: string;
  status: string;
  /** The asset that was made, or added to. */
  assetId?: string | null;
  id?: string | null;
  /** The asset that was there already. */
  existingId?: string | null;
  existingAssetId?: string | null;
  reason?: unknown;
  error?: unknown;
}

export type ImportRunStore = ReturnType<typeof createImportRunStore>;

/** Which states a run may reach from each; only a restart moves runs without asking this table. */
const NEXT_STATUSES: Record<ImportRunStatus, readonly ImportRunStatus[]> = {
  queued: ["running", "cancelled", "failed"],
  running: ["paused", "completed", "cancelled", "failed"],
  paused: ["running", "cancelled", "failed"],
  completed: [],
  cancelled: [],
  failed: [],
};

const PAUSE_POLL_MS = 50;
const MAX_TEXT_LENGTH = 2_000;
const USUAL_LIST_LENGTH = 50;
const MAX_LIST_LENGTH = 200;

const refusedStep = (from: ImportRunStatus, to: ImportRunStatus) =>
  new Failure(409, `Import run cannot transition from ${from} to ${to}.`);
const missingRetryParent = () =>
  new Failure(409, "Retry parent import run is unavailable.", { code: "IMPORT_RETRY_PARENT_UNAVAILABLE" });
const cancelledByUser = () => Object.assign(new Error("Import cancelled"), { code: "IMPORT_CANCELLED" });

/** The outcomes of more would take the room that is needed to undo their import on a full disk. */
const FEW_UNITS = 1000;

export function isFinished(status: ImportRunStatus): boolean {
  return NEXT_STATUSES[status].length === 0;
}

/**
 * Keeps every import run in the library: its plan, how far it is, and what became of each unit. An import creates and
 * starts its run before it touches a file. Before each piece of work it waits while the run is paused and tests for a
 * cancellation, after it records the outcome, and it ends with `finish` or `fail`.
 *
 * No run can be completed while it is paused. A pause reaches the store only while an import waits for something, so
 * one that waits out a pause right before its last cancellation test, and then finishes without waiting, can't meet one.
 *
 * One that has filled the disk itself ends, too: nobody could undo it before.
 *
 * An id without a run never throws: there is nothing to do then, and null to answer.
 */
export function createImportRunStore(db: Database) {
  if (!db?.prepare || !db.transaction) throw new Error("Import run store requires SQLite.");
  // These run for every unit, several times: none of them may look at the other units.
  const findState = db.prepare<[string], { status: ImportRunStatus; cancelRequested: number }>(
    "SELECT status, cancel_requested AS cancelRequested FROM import_runs WHERE id = ?",
  );
  const findOutcome = db
    .prepare<[string, string | undefined], string>("SELECT status FROM import_items WHERE run_id = ? AND item_id = ?")
    .pluck();
  const writeOutcome = db.prepare(`
    UPDATE import_items
    SET status = @status, asset_id = @assetId, existing_asset_id = @existingId, reason = @reason,
      error_message = @error, updated_at = unixepoch()
    WHERE run_id = @runId AND item_id = @itemId
  `);
  const countOutcomes = db.prepare(`
    UPDATE import_runs
    SET processed = processed + @reported, remaining = remaining - @reported, updated_at = unixepoch(),
      current_item_id = (SELECT item_id FROM import_items WHERE run_id = @runId AND item_id = @currentItemId)
    WHERE id = @runId
  `);
  const recordItems = db.transaction(writeOutcomes).immediate;

  return {
    create,
    begin: db.transaction(createAndStart).immediate,
    get,
    list,
    start: (runId: string) => moveTo(runId, "running"),
    pause: (runId: string) => moveTo(runId, "paused"),
    resume: (runId: string) => moveTo(runId, "running"),
    isPaused: (runId: string) => findState.get(runId)?.status === "paused",
    waitWhilePaused,
    recordItems,
    finish: finishOrFail,
    fail: failSurely,
    requestCancel,
    isCancelRequested,
    throwIfCancelRequested,
    recoverInterrupted: db.transaction(endInterrupted).immediate,
  };

  /** The run gets the given id, else that of its plan. */
  function create(
    input: unknown,
    { runId, retryOfRunId }: { runId?: string | null; retryOfRunId?: string | null } = {},
  ): StoredImportRun {
    const plan = normalizeImportPlan(input);
    const id = runId ?? plan.planId ?? randomUUID();
    const retried = retryOfRunId?.trim() || null;
    if (retried && (retried === id || !findState.get(retried))) throw missingRetryParent();
    const validId = requiredIdentifier(id, "runId");
    db.transaction(insertRun).immediate(validId, plan, retried);
    return get(validId)!;
  }

  /** Nobody would ever start or end a run that the end of the process has left between the two. */
  function createAndStart(...given: Parameters<typeof create>): StoredImportRun {
    return moveTo(create(...given).runId, "running")!;
  }

  /**
   * The units get rows of their own and are left out of the stored plan: SQLite rewrites a row whole at every change, and
   * this one changes with every unit.
   */
  function insertRun(runId: string, { items, ...head }: ImportPlan, retryOfRunId: string | null) {
    db.prepare(`
      INSERT INTO import_runs (id, plan_id, run_version, plan_version, entrypoint, actor_type, actor_id, operation,
        target_asset_id, grouping_mode, storage_mode, collection_id, status, total, processed, remaining, plan_json,
        retry_of_run_id)
      VALUES (@runId, @planId, @runVersion, @contractVersion, @entrypoint, @actorType, @actorId, @operation,
        @targetAssetId, @grouping, @storageMode, @collectionId, 'queued', @total, 0, @total, @planJson, @retryOfRunId)
    `).run({
      ...head,
      actor: null,
      actorType: head.actor.type,
      actorId: head.actor.id,
      runId,
      runVersion: IMPORT_RUN_CONTRACT,
      total: items.length,
      planJson: JSON.stringify(head),
      retryOfRunId,
    });
    const insertItem = db.prepare(`
      INSERT INTO import_items (run_id, item_id, position, display_name, source_kind, source_ref, file_count)
      VALUES (@runId, @key, @position, @displayName, @sourceKind, @sourceRef, @fileCount)
    `);
    for (const [position, item] of items.entries()) insertItem.run({ ...item, runId, position });
  }

  function get(runId: string): StoredImportRun | null {
    const row = db.prepare<[string], RunRow>("SELECT * FROM import_runs WHERE id = ?").get(runId);
    return row ? toStoredRun(row, listItems(runId)) : null;
  }

  function listItems(runId: string): ImportRunItem[] {
    return db
      .prepare<[string], ImportRunItem>(`
        SELECT item_id AS itemId, position, display_name AS name, source_kind AS sourceKind, source_ref AS sourceRef,
          file_count AS files, status, asset_id AS assetId,
          (SELECT name FROM models WHERE id = asset_id AND deleted = 0) AS assetName, existing_asset_id AS existingId,
          (SELECT name FROM models WHERE id = existing_asset_id) AS existingName, reason, error_message AS error
        FROM import_items
        WHERE run_id = ?
        ORDER BY position
      `)
      .all(runId);
  }

  /**
   * The newest runs first; a plug-in gets its own only. The page asks for this list all the time, so plans and receipts
   * come without their units: twenty runs of 10,000 units would stop the server for seconds.
   */
  function list({
    status = "",
    limit = USUAL_LIST_LENGTH,
    actor = null,
  }: {
    status?: string;
    limit?: number;
    actor?: { type: string; id: string } | null;
  } = {}): ListedImportRun[] {
    const pluginId = actor?.type === "plugin" ? actor.id : null;
    return db
      .prepare<unknown[], RunRow>(`
        SELECT id, status, total, processed, remaining, current_item_id, error_message, cancel_requested, created_at,
          started_at, updated_at, finished_at, retry_of_run_id, json_remove(plan_json, '$.items') AS plan_json,
          json_remove(receipt_json, '$.items', '$.files') AS receipt_json
        FROM import_runs
        WHERE (@status = '' OR status = @status)
          AND (@pluginId IS NULL OR (actor_type = 'plugin' AND actor_id = @pluginId))
        ORDER BY created_at DESC, rowid DESC
        LIMIT @limit
      `)
      .all({ status, pluginId, limit: Math.min(Math.max(Math.trunc(limit) || USUAL_LIST_LENGTH, 1), MAX_LIST_LENGTH) })
      .map(toListedRun);
  }

  /** Ends as soon as the run isn't paused any more, or is to be cancelled; there is no time limit. */
  async function waitWhilePaused(runId: string, { pollMs = PAUSE_POLL_MS } = {}): Promise<void> {
    for (;;) {
      const state = findState.get(runId);
      if (state?.status !== "paused" || state.cancelRequested) return;
      await wait(pollMs);
    }
  }

  /** Hand in only what is new. A later outcome of a unit replaces the earlier one; an ended run stays as it is. */
  function writeOutcomes(
    runId: string,
    outcomes: readonly ReportedOutcome[],
    { currentItemId = null }: { currentItemId?: string | null } = {},
  ): void {
    const status = findState.get(runId)?.status;
    if (status !== "running" && status !== "paused") return;
    let reported = 0;
    for (const outcome of outcomes) {
      const itemId = outcome.itemId ?? outcome.key;
      const previous = findOutcome.get(runId, itemId);
      if (previous === undefined) continue;
      writeOutcome.run({ runId, itemId, ...toOutcomeColumns(outcome) });
      if (previous === "pending") reported += 1;
    }
    countOutcomes.run({ runId, reported, currentItemId });
  }

  /** Where a full disk has no room for a receipt of thousands of units, the run has failed. */
  function finishOrFail(runId: string, receipt: ImportReceipt): StoredImportRun | null {
    const end = () => finish(runId, receipt);
    if (receipt.items.length <= FEW_UNITS) return changeWithSpareRoom(db.name, end);
    try {
      return end();
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "SQLITE_FULL") throw error;
      return failSurely(runId, error);
    }
  }

  function failSurely(runId: string, error: unknown): StoredImportRun | null {
    return changeWithSpareRoom(db.name, () => fail(runId, error));
  }

  /** Ends the run as its receipt says, or as cancelled when the user asked for that meanwhile. */
  function finish(runId: string, given: ImportReceipt): StoredImportRun | null {
    const run = get(runId);
    if (!run) return null;
    const receipt = normalizeImportReceipt({
      ...given,
      plan: run.plan,
      runId,
      ...(run.cancelRequested && { status: "cancelled", cancelled: true, cancelReason: "user_requested" }),
    });
    // What became of the units is a fact: it stands even when the run can't end now.
    recordItems(runId, receipt.items);
    return moveTo(runId, receipt.status, { receipt });
  }

  function fail(runId: string, error: unknown): StoredImportRun | null {
    const state = findState.get(runId);
    if (!state || isFinished(state.status)) return get(runId);
    return state.cancelRequested ? moveTo(runId, "cancelled") : moveTo(runId, "failed", { error });
  }

  /** A run that has begun ends itself, at its next test. */
  function requestCancel(runId: string): StoredImportRun | null {
    const state = findState.get(runId);
    if (!state || isFinished(state.status)) return get(runId);
    db.prepare("UPDATE import_runs SET cancel_requested = 1, updated_at = unixepoch() WHERE id = ?").run(runId);
    return state.status === "queued" ? moveTo(runId, "cancelled") : get(runId);
  }

  function isCancelRequested(runId: string): boolean {
    return Boolean(findState.get(runId)?.cancelRequested);
  }

  function throwIfCancelRequested(runId: string): void {
    if (isCancelRequested(runId)) throw cancelledByUser();
  }

  function moveTo(
    runId: string,
    next: ImportRunStatus,
    { error, receipt = null }: { error?: unknown; receipt?: ImportReceipt | null } = {},
  ): StoredImportRun | null {
    const status = findState.get(runId)?.status;
    if (!status || status === next) return get(runId);
    if (!NEXT_STATUSES[status].includes(next)) throw refusedStep(status, next);
    db.prepare(`
      UPDATE import_runs
      SET status = @next, error_message = @error, updated_at = unixepoch(),
        started_at = iif(@next = 'running', coalesce(started_at, unixepoch()), started_at),
        finished_at = iif(@isLast, unixepoch(), finished_at),
        receipt_json = coalesce(@receipt, receipt_json),
        processed = coalesce(@processed, processed),
        remaining = coalesce(@remaining, remaining),
        current_item_id = iif(@receipt IS NULL, current_item_id, NULL)
      WHERE id = @runId
    `).run({
      runId,
      next,
      error: next === "failed" ? storedText(error, "Import run failed.") : null,
      isLast: isFinished(next) ? 1 : 0,
      receipt: receipt && JSON.stringify(receipt),
      processed: receipt?.processed,
      remaining: receipt?.remaining,
    });
    return get(runId);
  }

  /** What the previous process left running or paused ends here. Units without an outcome stay open, for a retry. */
  function endInterrupted(): { cancelled: number; failed: number } {
    const end = db.prepare(`
      UPDATE import_runs
      SET status = @status, error_message = @error, finished_at = unixepoch(), updated_at = unixepoch()
      WHERE status IN ('running', 'paused') AND cancel_requested = @cancelRequested
    `);
    const error = "Import run was interrupted by an application restart.";
    return {
      cancelled: end.run({ status: "cancelled", error: null, cancelRequested: 1 }).changes,
      failed: end.run({ status: "failed", error, cancelRequested: 0 }).changes,
    };
  }
}

function toOutcomeColumns({ status, reason, error, ...outcome }: ReportedOutcome) {
  const kind = canonicalImportOutcome(status);
  return {
    status: kind,
    assetId: outcome.assetId ?? outcome.id ?? null,
    existingId: outcome.existingId ?? outcome.existingAssetId ?? null,
    reason: storedText(reason, null),
    error: kind === "failed" ? storedText(error, "Import item failed.") : null,
  };
}

function storedText(value: unknown, fallback: string | null): string | null {
  const text = String(value ?? "").trim();
  return text === "" || holdsPrivateData(text) ? fallback : text.slice(0, MAX_TEXT_LENGTH);
}
