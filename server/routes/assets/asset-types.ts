import type { Express } from "express";
import { askLibrary } from "../../assets/library-questions.ts";
import { findLostAnalyses } from "../../assets/maintenance/lost-analyses.ts";
import { trashUnfinishedDownloads } from "../../assets/maintenance/unfinished-downloads.ts";
import type { RouteContext } from "../../route-context.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "DIRS"
  | "localOnly"
  | "assetTypesService"
  | "emitEvent"
  | "auditLog"
  | "writeMetadata"
  | "recordPluginAssetWrite"
>;

export function registerAssetTypeRoutes(app: Express, ctx: Context): void {
  app.get("/api/asset-types", async (_req, res) => {
    res.json(await ctx.assetTypesService.listAssetTypes());
  });

  app.post("/api/assets/reconcile", ctx.localOnly, async ({ body, actor }, res) => {
    const dryRun = body.dryRun !== false;
    const { total, pendingNoJob, noLocalFile, queueable, queue } = await findLostAnalyses(ctx);
    if (!dryRun) queue();
    const unfinished = await askLibrary(ctx.db, "listUnfinishedDownloads");
    const found = { dryRun, total, pendingNoJob, noLocalFile, staleMakerworldImports: unfinished.length };
    if (dryRun) {
      res.json({ ...found, wouldEnqueue: queueable, wouldRemoveStaleMw: unfinished.length });
      return;
    }
    trashUnfinishedDownloads(ctx, unfinished, actor);
    res.json({ ...found, enqueued: queueable, removedStaleMw: unfinished.length });
  });
}
