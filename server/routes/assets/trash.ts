import type { Express } from "express";
import { askLibraryForJson } from "../../assets/library-questions.ts";
import { emptyTrash, purgeAsset, restoreAsset } from "../../assets/trash/trash.ts";
import { findTrashed } from "../../assets/trash/trash-list.ts";
import type { RouteContext } from "../../route-context.ts";

type Context = Pick<
  RouteContext,
  "db" | "DIRS" | "emitEvent" | "auditLog" | "appLog" | "writeMetadata" | "deleteMetadata" | "recordPluginAssetWrite"
>;

export function registerTrashRoutes(app: Express, ctx: Context): void {
  app.get("/api/trash", async (_req, res) => {
    res.type("json").send(await askLibraryForJson(ctx.db, "listTrash"));
  });

  app.post("/api/trash/:id/restore", ({ params, actor }, res) => {
    const asset = findTrashed(ctx.db, params.id);
    if (asset) res.json(restoreAsset(ctx, asset, actor));
    else res.status(404).json({ error: "Not found" });
  });

  app.delete("/api/trash/:id", async ({ params, actor }, res) => {
    const asset = findTrashed(ctx.db, params.id);
    if (asset && (await purgeAsset(ctx, asset, actor))) res.json({ success: true });
    else res.status(404).json({ error: "Not found" });
  });

  app.delete("/api/trash", async ({ actor }, res) => {
    res.json({ success: true, ...(await emptyTrash(ctx, actor)) });
  });
}
