import type { Express } from "express";
import { askLibraryForJson } from "../../assets/library-questions.ts";
import type { RouteContext } from "../../route-context.ts";

export function registerModelListRoutes(app: Express, { db }: Pick<RouteContext, "db">): void {
  app.get("/api/models", async (req, res) => {
    res.type("json").send(await askLibraryForJson(db, "listModels", req.query));
  });
}
