import type { Express } from "express";
import { classifyLibrary } from "../../assets/classification/auto-classify.ts";
import { findSeries } from "../../assets/classification/series.ts";
import { findSourceDuplicates } from "../../assets/classification/source-duplicates.ts";
import type { RouteContext } from "../../route-context.ts";

type Context = Pick<RouteContext, "db" | "localOnly" | "emitEvent" | "syncModelTags" | "writeMetadata">;

/** What belongs together in the library: by source, by words, by name. */
export function registerClassificationRoutes(app: Express, ctx: Context): void {
  app.get("/api/duplicates", (_req, res) => {
    res.json(findSourceDuplicates(ctx.db));
  });

  app.post("/api/auto-classify", ctx.localOnly, ({ actor }, res) => {
    res.json({ success: true, changed: classifyLibrary(ctx, actor) });
  });

  app.get("/api/series-detect", (_req, res) => {
    res.json({ series: findSeries(ctx.db) });
  });
}
