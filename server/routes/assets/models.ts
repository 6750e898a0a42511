import type { Express } from "express";
import { normalizeModelPatch } from "../../../common/asset-contracts.ts";
import { createAsset } from "../../assets/asset-creation.ts";
import { readAssetDetail } from "../../assets/asset-detail.ts";
import { editAsset } from "../../assets/asset-edit.ts";
import { measureSizeOnDisk } from "../../assets/files/size-on-disk.ts";
import { trashAsset } from "../../assets/trash/asset-trashing.ts";
import { changeWithSpareRoom } from "../../db/spare-room.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyList, bodyText } from "../body-values.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "DIRS"
  | "generateModelCode"
  | "insertAsset"
  | "syncModelTags"
  | "getModelById"
  | "downloadToFile"
  | "writeMetadata"
  | "auditLog"
  | "recordPluginAssetWrite"
  | "emitEvent"
>;

export function registerModelRoutes(app: Express, ctx: Context): void {
  app.post("/api/models", async ({ body, actor }, res) => {
    const asset = await createAsset(ctx, readAssetRequest(body), actor);
    res.status(201).json(asset);
  });

  app.get("/api/models/:id", ({ params }, res) => {
    const asset = readAssetDetail(ctx.db, params.id);
    if (asset) res.json(asset);
    else res.status(404).json({ error: "not found" });
  });

  app.get("/api/models/:id/size-on-disk", async ({ params }, res) => {
    const asset = ctx.getModelById(params.id);
    if (asset) res.json({ bytes: await measureSizeOnDisk(ctx.DIRS, asset) });
    else res.status(404).json({ error: "not found" });
  });

  app.patch("/api/models/:id", ({ params, body, actor }, res) => {
    const asset = ctx.getModelById(params.id);
    if (!asset) {
      res.status(404).json({ error: "Not found" });
      return;
    }
    const formerTags = bodyList(body, "formerTags")?.map(String);
    res.json(editAsset(ctx, asset, normalizeModelPatch(body), actor, { formerTags }));
  });

  app.delete("/api/models/:id", async ({ params, actor }, res) => {
    const asset = ctx.getModelById(params.id);
    if (!asset || asset.deleted) {
      res.status(404).json({ error: "Not found" });
      return;
    }
    changeWithSpareRoom(ctx.db.name, () => trashAsset(ctx, asset, actor));
    res.json({ success: true });
  });
}

function readAssetRequest(body: Record<string, unknown>) {
  return {
    name: bodyText(body, "name"),
    source: bodyText(body, "source"),
    sourceUrl: bodyText(body, "sourceUrl"),
    modelId: bodyText(body, "modelId"),
    coverUrl: bodyText(body, "coverUrl"),
    coverDataUrl: bodyText(body, "coverDataUrl"),
    fileUrl: bodyText(body, "fileUrl"),
    tags: (bodyList(body, "tags") ?? []).map(String),
    notes: bodyText(body, "notes"),
    rating: normalizeModelPatch(body).rating ?? undefined,
  };
}
