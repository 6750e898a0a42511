import type { Request, RequestHandler, Response } from "express";

/** Answers what a folder import refuses with its status, code and details, and any other failure with 500. */
export function answerFolderImportFailures(handle: (req: Request, res: Response) => unknown): RequestHandler {
  return async (req, res) => {
    try {
      await handle(req, res);
    } catch (error) {
      const { statusCode, message, code, detail } = error as Error & {
        statusCode?: number;
        code?: string;
        detail?: unknown;
      };
      if (statusCode) res.status(statusCode).json({ error: message, code, detail });
      else res.status(500).json({ error: message });
    }
  };
}
