import type { Express } from "express";
import { listAuditLog } from "../../core/logs.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryLimit, queryText } from "../query-values.ts";

export function registerAuditLogRoutes(app: Express, { db, localOnly }: Pick<RouteContext, "db" | "localOnly">): void {
  app.get("/api/audit-log", localOnly, ({ query }, res) => {
    const resource = queryText(query, "resource") || undefined;
    const resourceId = queryText(query, "resourceId") || undefined;
    res.json({ log: listAuditLog(db, { resource, resourceId, limit: queryLimit(query, { usual: 50, most: 200 }) }) });
  });
}
