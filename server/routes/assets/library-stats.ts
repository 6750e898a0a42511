import type { Express } from "express";
import { createLibraryStats } from "../../assets/list/library-stats.ts";
import type { RouteContext } from "../../route-context.ts";

export function registerLibraryStatsRoutes(app: Express, { db }: Pick<RouteContext, "db">): void {
  const readLibraryStats = createLibraryStats(db);
  app.get("/api/stats", async (_req, res) => {
    res.json(await readLibraryStats());
  });
}
