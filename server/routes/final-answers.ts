import type { ErrorRequestHandler, Express, Request, Response } from "express";
import { API_V1, serializeAppError } from "../../common/app-error.ts";
import { Failure } from "../../common/failure.ts";
import type { AppLog } from "../core/logs.ts";
import type { RouteContext } from "../route-context.ts";

/** What a request gets that no route has answered, or whose route has failed. */
export function registerFinalAnswers(app: Express, { appLog }: Pick<RouteContext, "appLog">): void {
  app.use((req, res) => {
    res.status(404).json({ error: "Not found", path: req.path });
  });

  const answerError: ErrorRequestHandler = (error, req, res, next) => {
    // Only the class tells: errors of other origin have a `statusCode` too, such as that of a body that doesn't parse.
    if (error instanceof Failure && !res.headersSent) {
      if (req.path.startsWith(`${API_V1.basePath}/`)) answerInVersionedForm(res, error);
      else answerFailure(res, error);
      return;
    }
    const message = logFault(appLog, req, error);
    // An answer that has begun can only be cut off, so that nobody takes it for whole.
    if (res.headersSent) next(error);
    else res.status(500).json({ error: message || "Internal server error" });
  };
  app.use(answerError);
}

/** Notes a fault of the server's, and answers its message. */
export function logFault(appLog: AppLog, { method, baseUrl, path }: Request, error: unknown): string {
  const { message = "", stack } = error instanceof Error ? error : { message: String(error) };
  appLog("error", `${method} ${baseUrl}${path}: ${message}`, stack);
  return message;
}

/** Only what was refused on the way to the versioned API: it answers all else itself. */
function answerInVersionedForm(res: Response, failure: Failure): void {
  const { status, body } = serializeAppError(failure);
  res.status(status).json(body);
}

/** Every failure that a route throws comes here by itself. */
export function answerFailure(res: Response, { statusCode, message, members }: Failure): void {
  res.status(statusCode).json({ error: message, ...members });
}
