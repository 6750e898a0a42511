import type { Express } from "express";
import { createModelList } from "../../assets/list/model-list.ts";
import type { RouteContext } from "../../route-context.ts";

export function registerModelListRoutes(app: Express, { db }: Pick<RouteContext, "db">): void {
  const listModels = createModelList(db);
  app.get("/api/models", (req, res) => {
    res.json(listModels(req.query));
  });
}
