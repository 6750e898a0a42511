import type { Express } from "express";
import { findFileRow } from "../../assets/files/file-rows.ts";
import { type LineageEntry, readLineage, revertToFile } from "../../assets/versions/file-lineage.ts";
import type { RouteContext } from "../../route-context.ts";

type Context = Pick<RouteContext, "db" | "localOnly" | "emitEvent">;

export function registerAssetLineageRoutes(app: Express, ctx: Context): void {
  app.get("/api/assets/:id/versions", ({ params }, res) => {
    res.json(readLineageOrNothing(params.id));
  });

  app.post("/api/assets/:id/revert/:versionId", ctx.localOnly, ({ params, actor }, res) => {
    const file = findFileRow(ctx.db, String(params.id), String(params.versionId));
    if (!file) {
      res.status(404).json({ error: "Version not found" });
      return;
    }
    revertToFile(ctx, file, actor);
    res.json({ ok: true });
  });

  /** The page shows the history beside the asset, which must open without it too. */
  function readLineageOrNothing(assetId: string): LineageEntry[] {
    try {
      return readLineage(ctx.db, assetId);
    } catch {
      return [];
    }
  }
}
