import type { Express } from "express";
import { listAppLog } from "../../core/logs.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryText } from "../query-values.ts";

const USUAL_ROWS = 500;

export function registerLogRoutes(app: Express, { db, localOnly }: Pick<RouteContext, "db" | "localOnly">): void {
  app.get("/api/logs", localOnly, ({ query }, res) => {
    const limit = Number(queryText(query, "limit") || USUAL_ROWS);
    res.json(
      listAppLog(db, {
        level: queryText(query, "level") || undefined,
        limit: Number.isSafeInteger(limit) ? limit : USUAL_ROWS,
      }),
    );
  });
}
