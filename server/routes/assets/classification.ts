import type { Express } from "express";
import { classifyLibrary } from "../../assets/classification/auto-classify.ts";
import { askLibraryForJson } from "../../assets/library-questions.ts";
import type { RouteContext } from "../../route-context.ts";

type Context = Pick<RouteContext, "db" | "localOnly" | "emitEvent" | "syncModelTags" | "writeMetadata">;

/** What belongs together in the library: by source, by words, by name. */
export function registerClassificationRoutes(app: Express, ctx: Context): void {
  app.get("/api/duplicates", async (_req, res) => {
    res.type("json").send(await askLibraryForJson(ctx.db, "findSourceDuplicates"));
  });

  app.post("/api/auto-classify", ctx.localOnly, async ({ actor }, res) => {
    res.json({ success: true, changed: await classifyLibrary(ctx, actor) });
  });

  app.get("/api/series-detect", async (_req, res) => {
    res.type("json").send(await askLibraryForJson(ctx.db, "findSeries"));
  });
}
