import type { Express } from "express";
import { createRecentStats } from "../../assets/list/recent-stats.ts";
import type { RouteContext } from "../../route-context.ts";

export function registerLibraryStatsRoutes(app: Express, { db }: Pick<RouteContext, "db">): void {
  const readRecentStats = createRecentStats(db);
  app.get("/api/stats", async (_req, res) => {
    res.json(await readRecentStats());
  });
}
