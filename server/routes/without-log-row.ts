import type { Request, RequestHandler, Response } from "express";
import { Failure } from "../../common/failure.ts";

/**
 * For a route that meets files of any kind: one that can't be read is no fault of the server's. Whatever goes wrong is
 * answered with its message, and none of it fills the log.
 */
export function withoutLogRow(handle: (req: Request, res: Response) => unknown): RequestHandler {
  return async (req, res) => {
    try {
      await handle(req, res);
    } catch (error) {
      throw error instanceof Failure ? error : new Failure(500, (error as Error).message);
    }
  };
}
