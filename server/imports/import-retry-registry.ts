import type { Request, Response } from "express";
import { Failure } from "../../common/failure.ts";
import type { ImportRunItem } from "./import-run-record.ts";

/** What a retry is about. */
export interface ImportRetry {
  /** The run that failed; the new run names it as its parent. */
  retryOfRunId: string;
  /** Its units that failed or were never reached. */
  retryableItems: Pick<ImportRunItem, "itemId" | "name" | "sourceKind" | "sourceRef">[];
}

/**
 * Runs an import again as its own route would, with fresh sources in the body, since no run keeps them. It writes the
 * whole answer, and throws only before it has begun to.
 */
type ImportRetryExecutor = (req: Request, res: Response, retry: ImportRetry) => unknown;

declare global {
  namespace Express {
    interface Request {
      /** Set when the request is a retry, so that the import's own handler finds the run's parent. */
      importRetry?: ImportRetry;
    }
  }
}

export type ImportRetryRegistry = ReturnType<typeof createImportRetryRegistry>;

const sourceUnavailable = () =>
  new Failure(409, "The original import source is not available for retry.", {
    code: "IMPORT_RETRY_SOURCE_UNAVAILABLE",
  });

/** Knows for each kind of import who can run it again. */
export function createImportRetryRegistry() {
  const executors = new Map<string, ImportRetryExecutor>();
  return { register, has, execute };

  /** Answers how to take the entrypoint's executor away again. */
  function register(entrypoint: string, executor: ImportRetryExecutor): () => void {
    const name = entrypoint.trim();
    if (!name || typeof executor !== "function") {
      throw new TypeError("Import retry registration requires an entrypoint and executor.");
    }
    executors.set(name, executor);
    return () => void executors.delete(name);
  }

  function has(entrypoint: string): boolean {
    return executors.has(entrypoint);
  }

  function execute(entrypoint: string, req: Request, res: Response, retry: ImportRetry): unknown {
    const executor = executors.get(entrypoint);
    if (!executor) throw sourceUnavailable();
    return executor(req, res, retry);
  }
}
