import type { Express } from "express";
import { findLostAnalyses } from "../../assets/maintenance/lost-analyses.ts";
import { listUnfinishedDownloads, trashUnfinishedDownloads } from "../../assets/maintenance/unfinished-downloads.ts";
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
  app.get("/api/asset-types", (_req, res) => {
    res.json(ctx.assetTypesService.listAssetTypes());
  });

  app.post("/api/assets/reconcile", ctx.localOnly, ({ body, actor }, res) => {
    const dryRun = body.dryRun !== false;
    const { total, pendingNoJob, noLocalFile, queueable, queue } = findLostAnalyses(ctx);
    const unfinished = listUnfinishedDownloads(ctx.db);
    const found = { dryRun, total, pendingNoJob, noLocalFile, staleMakerworldImports: unfinished.length };
    if (dryRun) {
      res.json({ ...found, wouldEnqueue: queueable, wouldRemoveStaleMw: unfinished.length });
      return;
    }
    queue();
    trashUnfinishedDownloads(ctx, unfinished, actor);
    res.json({ ...found, enqueued: queueable, removedStaleMw: unfinished.length });
  });
}
