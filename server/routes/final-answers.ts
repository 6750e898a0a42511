import type { ErrorRequestHandler, Express } from "express";
import type { RouteContext } from "../route-context.ts";

/** What a request gets that no route has answered, or whose route has failed. */
export function registerFinalAnswers(app: Express, { appLog }: Pick<RouteContext, "appLog">): void {
  app.use((req, res) => {
    res.status(404).json({ error: "Not found", path: req.path });
  });

  const answerFailure: ErrorRequestHandler = (error, req, res, next) => {
    const { message = "", stack } = error instanceof Error ? error : { message: String(error) };
    appLog("error", `${req.method} ${req.path}: ${message}`, stack);
    // An answer that has begun can only be cut off, so that nobody takes it for whole.
    if (res.headersSent) next(error);
    else res.status(500).json({ error: message || "Internal server error" });
  };
  app.use(answerFailure);
}
