import type { Request, RequestHandler, Response } from "express";

/** Answers a failure as `{ error }`: with its own status when it lies with the request, else with 500. */
export function answerFailures(handle: (req: Request, res: Response) => unknown): RequestHandler {
  return async (req, res) => {
    try {
      await handle(req, res);
    } catch (error) {
      const { statusCode = 500, message } = error as Error & { statusCode?: number };
      res.status(statusCode).json({ error: message });
    }
  };
}
