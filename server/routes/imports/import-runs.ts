import type { Express, Request, Response } from "express";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { IMPORT_RUN_CONTRACT } from "../../../common/import-contracts.ts";
import { buildImportDiagnostic, buildImportDiagnosticsPackage } from "../../imports/import-diagnostics.ts";
import type { ImportRetry } from "../../imports/import-retry-registry.ts";
import type { ListedImportRun, StoredImportRun } from "../../imports/import-run-record.ts";
import { isFinished } from "../../imports/import-run-store.ts";
import { undoImport } from "../../imports/import-undo.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryText } from "../query-values.ts";

type Handler = (run: StoredImportRun, req: Request, res: Response) => void | Promise<void>;
type Context = Pick<
  RouteContext,
  "db" | "DIRS" | "localOnly" | "emitEvent" | "auditLog" | "writeMetadata" | "importRunStore" | "importRetryRegistry"
>;

/** Imports whose sources stay where they are while they wait. */
const PAUSABLE_ENTRYPOINTS: readonly string[] = ["folder-scan", "mixed-local"];

const PAUSE_STEPS = [
  {
    step: "pause",
    from: "running",
    unsupported: "This import type cannot be paused safely.",
    refusal: { error: "Only a running import can be paused.", code: "IMPORT_RUN_NOT_RUNNING" },
    event: "import.paused",
  },
  {
    step: "resume",
    from: "paused",
    unsupported: "This import type cannot be resumed.",
    refusal: { error: "Only a paused import can be resumed.", code: "IMPORT_RUN_NOT_PAUSED" },
    event: "import.resumed",
  },
] as const;

const SOURCE_UNAVAILABLE = {
  error: "The original import source is not available for retry.",
  code: "IMPORT_RETRY_SOURCE_UNAVAILABLE",
};
const INPUT_REQUIRED = {
  error: "Select or reconnect the original source before retrying.",
  code: "IMPORT_RETRY_INPUT_REQUIRED",
};

export function registerImportRunRoutes(app: Express, ctx: Context): void {
  const { localOnly, emitEvent, importRunStore, importRetryRegistry } = ctx;

  app.get("/api/import-runs", localOnly, (req, res) => {
    const runs = importRunStore.list({
      status: queryText(req.query, "status")?.trim(),
      limit: Number(queryText(req.query, "limit") ?? 0),
      actor: callerOf(req),
    });
    res.set("X-Plivora-Import-Run", IMPORT_RUN_CONTRACT).json({ contractVersion: IMPORT_RUN_CONTRACT, runs });
  });

  app.get(
    "/api/import-runs/:id",
    localOnly,
    forRun((run, _req, res) => {
      res.set("X-Plivora-Import-Run", IMPORT_RUN_CONTRACT).json(run);
    }),
  );

  for (const { step, from, unsupported, refusal, event } of PAUSE_STEPS) {
    app.post(
      `/api/import-runs/:id/${step}`,
      localOnly,
      forRun((run, req, res) => {
        if (!PAUSABLE_ENTRYPOINTS.includes(run.entrypoint)) {
          res.status(409).json({ error: unsupported, code: "IMPORT_PAUSE_UNSUPPORTED" });
        } else if (run.status !== from) {
          res.status(409).json({ ...refusal, run });
        } else {
          const moved = importRunStore[step](run.runId)!;
          announce(event, moved, req);
          res.json(moved);
        }
      }),
    );
  }

  app.post(
    "/api/import-runs/:id/cancel",
    localOnly,
    forRun((run, req, res) => {
      if (isFinished(run.status)) {
        res.status(409).json({ error: "Import run is already finished.", run });
        return;
      }
      const cancelled = importRunStore.requestCancel(run.runId)!;
      announce("import.cancel_requested", cancelled, req);
      res.status(cancelled.status === "cancelled" ? 200 : 202).json(cancelled);
    }),
  );

  app.get(
    "/api/import-runs/:id/diagnostics",
    localOnly,
    forRun(async (run, { query }, res) => {
      const name = `plivora-import-${run.runId}`;
      if (queryText(query, "format")?.toLowerCase() === "zip") {
        res.set("Content-Type", "application/zip");
        res.set("Content-Disposition", `attachment; filename="${name}-diagnostics.zip"`);
        res.send(await buildImportDiagnosticsPackage(run));
        return;
      }
      if (queryText(query, "download") === "1") {
        res.set("Content-Disposition", `attachment; filename="${name}.json"`);
      }
      res.json(buildImportDiagnostic(run));
    }),
  );

  app.post(
    "/api/import-runs/:id/undo",
    localOnly,
    forRun(async (run, req, res) => {
      if (req.body.confirm !== true) {
        const error = "Undo requires explicit confirmation.";
        res.status(409).json({ error, code: "IMPORT_UNDO_CONFIRMATION_REQUIRED" });
      } else if (!isFinished(run.status)) {
        res.status(409).json({ error: "Import run is still active.", code: "IMPORT_RUN_ACTIVE" });
      } else {
        res.json(await undoImport(ctx, run, callerOf(req)));
      }
    }),
  );

  app.post("/api/import-runs/:id/retry", localOnly, forRun(retry));

  /** Hands over a run that the caller may see; a foreign one is answered like a missing one. */
  function forRun(handle: Handler) {
    return (req: Request<{ id: string }>, res: Response) => {
      const run = importRunStore.get(req.params.id);
      if (run && isVisibleTo(callerOf(req), run)) return handle(run, req, res);
      res.status(404).json({ error: "Import run not found." });
    };
  }

  function announce(event: string, { runId, status }: StoredImportRun, req: Request) {
    emitEvent(event, callerOf(req), null, { runId, status, importRunContract: IMPORT_RUN_CONTRACT });
  }

  async function retry(run: StoredImportRun, req: Request, res: Response) {
    const { runId, entrypoint } = run;
    if (run.status !== "failed" && run.status !== "cancelled") {
      const error = "Only failed or cancelled imports can be retried.";
      res.status(409).json({ error, code: "IMPORT_RUN_NOT_RETRYABLE" });
      return;
    }
    const retryableItems = listRetryable(run);
    if (retryableItems.length === 0) {
      res.status(409).json({ error: "This import has no failed items to retry.", code: "IMPORT_RETRY_EMPTY" });
      return;
    }
    const subject = { runId, entrypoint, retryableItems };
    if (!importRetryRegistry.has(entrypoint)) {
      res.status(409).json({ ...SOURCE_UNAVAILABLE, ...subject, acceptsExecutionInput: false });
      return;
    }
    const { executionInput } = req.body;
    if (!isPlainRecord(executionInput)) {
      res
        .status(422)
        .json({ ...INPUT_REQUIRED, ...subject, acceptsExecutionInput: true, executionInputPersisted: false });
      return;
    }
    req.body = executionInput;
    req.importRetry = { retryOfRunId: runId, retryableItems };
    res.set("X-Plivora-Retry-Of", runId);
    try {
      await importRetryRegistry.execute(entrypoint, req, res, req.importRetry);
    } catch (error) {
      if (!res.headersSent) throw retryFailure(error);
    }
  }
}

function callerOf({ actor }: Request) {
  return actor ?? { type: "user", id: "local" };
}

/** Plug-ins see their own imports only. */
function isVisibleTo(caller: { type: string; id: string }, { actor }: Pick<ListedImportRun, "actor">): boolean {
  return caller.type !== "plugin" || (actor.type === "plugin" && actor.id === caller.id);
}

/** The units that failed, and those that a cancelled or interrupted run never reached. */
function listRetryable({ items }: StoredImportRun): ImportRetry["retryableItems"] {
  return items
    .filter(({ status }) => status === "failed" || status === "pending")
    .map(({ itemId, name, sourceKind, sourceRef }) => ({ itemId, name, sourceKind, sourceRef }));
}

function retryFailure(error: unknown): Failure {
  const { code = "IMPORT_RETRY_FAILED" } = error as NodeJS.ErrnoException;
  return error instanceof Failure
    ? new Failure(error.statusCode, error.message, { code })
    : new Failure(500, "Import retry could not be started.", { code });
}
