import type { Express } from "express";
import { APP_INFO } from "../../core/app-info.ts";

export function registerAppInfoRoute(app: Express): void {
  app.get("/api/app-info", (_req, res) => {
    res.json(APP_INFO);
  });
}
