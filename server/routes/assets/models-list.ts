import type { Express } from "express";
import { createModelListAnswer } from "../../assets/list/model-list-answer.ts";
import type { RouteContext } from "../../route-context.ts";

export function registerModelListRoutes(app: Express, { db }: Pick<RouteContext, "db">): void {
  const answerList = createModelListAnswer(db);
  app.get("/api/models", async (req, res) => {
    res.type("json").send(await answerList(req.query));
  });
}
