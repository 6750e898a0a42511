import type { Express } from "express";
import { arrangeAssets } from "../../assets/selections/manual-order.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyList } from "../body-values.ts";

export function registerModelOrderRoutes(app: Express, { db }: Pick<RouteContext, "db">): void {
  app.patch("/api/models/reorder", ({ body }, res) => {
    const ids = bodyList(body, "ids");
    if (!ids) {
      res.status(400).json({ error: "ids required" });
      return;
    }
    arrangeAssets(db, ids);
    res.json({ success: true });
  });
}
