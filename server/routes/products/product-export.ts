import { pipeline } from "node:stream/promises";
import type { Express, RequestHandler } from "express";
import { packageFilename, productPackExportIntegrity } from "../../products/export/export-check.ts";
import { exportProductPack } from "../../products/export/package-export.ts";
import { PRODUCTPACK_MIME_TYPE } from "../../products/export/package-metadata.ts";
import { requireProduct } from "../../products/product-asset.ts";
import type { RouteContext } from "../../route-context.ts";

type Context = Pick<RouteContext, "db" | "DIRS" | "localOnly">;

export function registerProductExportRoutes(app: Express, ctx: Context): void {
  app.get("/api/product-pack/:id/export-preflight", ctx.localOnly, async ({ params }, res) => {
    res.json(await productPackExportIntegrity(ctx, requireProduct(ctx.db, String(params.id))));
  });

  const answerPackage: RequestHandler = async ({ params }, res) => {
    const product = requireProduct(ctx.db, String(params.id));
    const pack = await exportProductPack(ctx, product);
    res.set("Content-Type", PRODUCTPACK_MIME_TYPE);
    res.set("Content-Disposition", `attachment; filename="${packageFilename(product)}"`);
    try {
      await pipeline(pack, res);
    } catch (error) {
      const hasCallerLeft = (error as NodeJS.ErrnoException).code === "ERR_STREAM_PREMATURE_CLOSE";
      if (!hasCallerLeft) throw error;
    }
  };
  app.get("/api/product-pack/:id/export", ctx.localOnly, answerPackage);
  app.post("/api/product-pack/:id/export", ctx.localOnly, answerPackage);
}
