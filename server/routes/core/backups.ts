import type { Express } from "express";
import type { RouteContext } from "../../route-context.ts";

export function registerBackupRoutes(
  app: Express,
  { backups, localOnly }: Pick<RouteContext, "backups" | "localOnly">,
): void {
  app.get("/api/backup/list", localOnly, (_req, res) => {
    try {
      res.json(backups.listBackups());
    } catch (error) {
      res.status(500).json({ error: (error as Error).message });
    }
  });

  app.post("/api/backup/now", localOnly, async (_req, res) => {
    try {
      res.json({ ok: true, ...(await backups.backUpNow()) });
    } catch (error) {
      res.status(500).json({ error: (error as Error).message });
    }
  });
}
