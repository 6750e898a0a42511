import type { Express } from "express";
import { takeCoverFromArchive } from "../../assets/covers/cover-from-archive.ts";
import { replaceCover } from "../../assets/covers/cover-writer.ts";
import { storeFileThumbnail } from "../../assets/covers/file-thumbnail.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { withoutLogRow } from "../without-log-row.ts";

type Context = Pick<
  RouteContext,
  "db" | "DIRS" | "getModelById" | "emitEvent" | "auditLog" | "writeMetadata" | "recordPluginAssetWrite"
>;

const COVER_PREFIX = /^data:image\/(jpeg|jpg|png|webp|gif|svg\+xml);base64,/i;
const THUMBNAIL_PREFIX = /^data:image\/(jpeg|jpg|png|webp);base64,/i;

export function registerArchiveCoverRoutes(app: Express, ctx: Context): void {
  app.post(
    "/api/models/:id/cover-from-zip",
    withoutLogRow(async ({ params }, res) => {
      const asset = ctx.getModelById(String(params.id));
      if (!asset) res.status(404).json({ error: "Model not found" });
      else if (asset.cover) res.json({ cover: asset.cover, already: true });
      else res.json({ cover: await takeCoverFromArchive(ctx, asset) });
    }),
  );
}

export function registerCoverRoutes(app: Express, ctx: Context): void {
  app.patch("/api/models/:id/cover", async ({ params, body, actor }, res) => {
    const dataUrl = bodyText(body, "coverDataUrl");
    const asset = findLive(params.id);
    if (!dataUrl) {
      res.status(400).json({ error: "coverDataUrl required" });
    } else if (!COVER_PREFIX.test(dataUrl)) {
      const error = "Invalid cover format: only image/* MIME types accepted (jpeg/png/webp/gif)";
      res.status(400).json({ error });
    } else if (!asset) {
      res.status(404).json({ error: "Not found" });
    } else {
      res.json({ success: true, cover: await replaceCover(ctx, asset, decode(dataUrl), actor) });
    }
  });

  app.patch("/api/models/:id/file-thumbnail", ({ params, body, actor }, res) => {
    const fileKey = bodyText(body, "fileKey");
    const dataUrl = bodyText(body, "coverDataUrl");
    if (!fileKey || !dataUrl) {
      res.status(400).json({ error: "fileKey and coverDataUrl required" });
    } else if (!THUMBNAIL_PREFIX.test(dataUrl)) {
      const error = "Invalid thumbnail format: only image/* MIME types accepted (jpeg/png/webp)";
      res.status(400).json({ error });
    } else if (!findLive(params.id)) {
      res.status(404).json({ error: "Not found" });
    } else {
      const url = storeFileThumbnail(ctx, params.id, { fileKey, picture: decode(dataUrl) }, actor);
      res.json({ success: true, url });
    }
  });

  function findLive(id: string) {
    const asset = ctx.getModelById(id);
    return asset?.deleted ? null : asset;
  }
}

function decode(dataUrl: string): Buffer {
  return Buffer.from(dataUrl.slice(dataUrl.indexOf(",") + 1), "base64");
}
