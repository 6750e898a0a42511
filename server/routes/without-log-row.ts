import type { Request, RequestHandler, Response } from "express";
import { Failure } from "../../common/failure.ts";

/**
 * For a route that depends on what isn't the server's own, such as files of any kind or another host: that something is
 * wrong there is no fault of the server's. Whatever goes wrong is answered with its message, and none of it fills the
 * log. `statusCode` is for errors that aren't failures yet. With a `code`, every answer has one: this, or the error's own.
 */
export function withoutLogRow(
  handle: (req: Request, res: Response) => unknown,
  { statusCode = 500, code }: { statusCode?: number; code?: string } = {},
): RequestHandler {
  return async (req, res) => {
    try {
      await handle(req, res);
    } catch (error) {
      const { message, code: ownCode } = error as NodeJS.ErrnoException;
      if (error instanceof Failure && (ownCode || !code)) throw error;
      const status = error instanceof Failure ? error.statusCode : statusCode;
      throw new Failure(status, message, code ? { code: ownCode ?? code } : {});
    }
  };
}
