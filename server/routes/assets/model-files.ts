import type { Express, Request } from "express";
import { createAssetFromFile } from "../../assets/files/asset-from-file.ts";
import { isExecutable } from "../../assets/files/executable-types.ts";
import { downloadIntoAsset } from "../../assets/files/file-download.ts";
import { uploadIntoAsset } from "../../assets/files/file-upload.ts";
import { saveText } from "../../assets/files/text-save.ts";
import { sentFile } from "../../core/sent-file.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { queryText } from "../query-values.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "DIRS"
  | "generateModelCode"
  | "getModelById"
  | "insertAsset"
  | "syncModelFile"
  | "downloadToFile"
  | "schedulePreview"
  | "writeMetadata"
  | "auditLog"
  | "recordPluginAssetWrite"
  | "emitEvent"
>;

const IGNORED = { ignored: true, reason: "system-metadata" };

export function registerModelFileRoutes(app: Express, ctx: Context): void {
  app.post("/api/models/:id/files", async ({ params, body, actor }, res) => {
    const url = bodyText(body, "url");
    if (!url) res.status(400).json({ error: "URL required" });
    else if (!ctx.getModelById(params.id)) res.status(404).json({ error: "Model not found" });
    else res.json(await downloadIntoAsset(ctx, params.id, { url, filename: bodyText(body, "filename") }, actor));
  });

  app.post("/api/models/:id/upload", async (req, res) => {
    const { params, body, actor } = req;
    const file = req.is("application/octet-stream") ? readWholeUpload(req) : readUpload(body);
    if (!file) res.status(400).json({ error: "filename and data required" });
    else if (isIgnorableImportPath(file.filename)) res.json(IGNORED);
    else if (!ctx.getModelById(params.id)) res.status(404).json({ error: "Model not found" });
    else res.json(await uploadIntoAsset(ctx, params.id, file, actor));
  });

  app.put("/api/models/:id/file-content", async ({ params, body, actor }, res) => {
    const { relPath, content, former } = body;
    const asset = ctx.getModelById(params.id);
    if (!asset) {
      res.status(404).json({ error: "Model not found" });
    } else if (typeof relPath !== "string" || typeof content !== "string") {
      res.status(400).json({ error: "relPath and content (strings) required" });
    } else {
      const saved = await saveText(ctx, asset, { relPath, content, former }, actor);
      if (saved) res.json(saved);
      else res.status(403).json({ error: "File does not belong to this model" });
    }
  });

  app.post("/api/upload-file", async ({ body, actor }, res) => {
    const file = readUpload(body);
    if (!file) res.status(400).json({ error: "filename and data required" });
    else if (isIgnorableImportPath(file.filename)) res.json(IGNORED);
    else if (isExecutable(file.filename)) res.status(400).json({ error: "File type not allowed" });
    else res.json(await createAssetFromFile(ctx, file, actor));
  });
}

/** A file that is sent as it is, of any size: it is stored while it arrives. */
function readWholeUpload(req: Request) {
  const filename = queryText(req.query, "filename");
  return filename && req.get("Content-Length") !== "0" ? { filename, content: sentFile(req) } : null;
}

function readUpload(body: Record<string, unknown>) {
  const filename = bodyText(body, "filename");
  const data = bodyText(body, "data");
  if (!filename || !data) return null;
  return { filename, content: Buffer.from(data, "base64"), description: bodyText(body, "description") };
}
