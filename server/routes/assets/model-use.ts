import type { Express } from "express";
import { countAssetUse } from "../../assets/asset-use.ts";
import type { RouteContext } from "../../route-context.ts";

export function registerModelUseRoutes(app: Express, { db }: Pick<RouteContext, "db">): void {
  app.post("/api/models/:id/touch", ({ params }, res) => {
    countAssetUse(db, params.id);
    res.json({ ok: true });
  });
}
